// How file systems differ: which of them other machines use, too, what a lock is worth there, and
// how to see what has just been changed.
#pragma once

#include <string>

#include "platform/file.h"
#include "platform/file_status.h"

namespace platform {

// Whether other machines may use it at the same time, whom no flock(2) on a folder reaches. What a
// program of its own serves counts, too (FUSE).
bool isOnNetwork(int descriptor);

// Whether each machine there numbers the files (st_ino) by itself, as where a program serves them.
bool hasNumbersOfItsOwn(int descriptor);

// Who answers for an open file, folder or link: its owner, or who has mounted it, if that is
// another user's own program, as it can name any owner (FUSE).
uid_t guarantorOf(int descriptor);

// Returns once the writes to a file are done that were under way. A write begins by moving the
// file's times, so who remembers a file by them reads it after that. Moves the position in the
// file.
void awaitWrites(const File& file);

// Whether a record lock on such a file system, which the caller has on the whole file, keeps other
// machines out. Not if the mount leaves such locks to the system.
bool isLockedOnServer(int descriptor);

// Whether a record lock there may shut the file to everybody, even to the holder's other
// descriptors, and may still not keep other machines out. Better take none then.
bool shutsLockedFiles(int descriptor);

// Whether a file or folder is on SMB. To rename another file there to the name of one that is open
// here fails, and deletes the open one.
bool isOnSmb(const std::string& path);

// Whether the caller has had that lock, an open file's, all the time since he took it. A server
// that doesn't hear of a machine for a while may give its locks to others.
bool hasKeptLock(const File& file, struct flock lock);

// For a file that is written under another file's lock. What NFS has yet to send may else reach the
// server after that lock is lost, and lie over what its next owner has written.
void dropWritesWithLock(const File& file);

// On such a file system, asks the server what a name leads to and how that file is. Otherwise the
// system may go on for a minute with what it remembers: it opens a file that another machine has
// replaced, and takes one for missing that is there.
//
// It also gives back the name of a file that a program was replacing when it was killed, on a disk,
// too, which may be that of the server. Where there are no links, only if the caller `isAlone`, as
// by a lock: else another program could just have put a new file there, which would be lost.
//
// Whoever then opens the file keeps the result until he has done so. On SMB he could else get an
// older one that is still open here.
File lookUpAnew(const std::string& path, bool isAlone = false);
// The status of a file after that.
FileStatus currentStatus(const std::string& path);

}  // namespace platform
