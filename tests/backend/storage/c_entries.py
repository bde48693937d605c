"""Calls the C entries of libstashroom.so and libcasebook.so by their plain names."""
import ctypes
import os
import subprocess
import sys
import tempfile
from ctypes import byref, c_bool, c_char_p, c_int, c_int64, c_void_p

STASHROOM_ENTRIES = """
    GetAppParams SetApplication IsApplicationOnCloud IsApplicationOnThinClient IsSaasEdition
    CleanupStashroom InitDorvTmpDir GetDorvTempPath GetDorvTempVolSpace MarkStashroomDeletable
    TolkCleanupDir RemoveFolderFromStashroom FormTempName FormDesiredTempName CreateTempFolder
    ExpandEnvVars ExpandFileSpecification SetDefaultDirectory SetDirectoryPath Dorv_getcwd_is_ok
    ValidateDirSpecification ValidateFileSpecificationEx ValidateFileSpecification SafeChdir
    Encrypt Decrypt EndEncrypt EndDecrypt FreeOutData IsGLEMInstalled IsDotNet1_1Installed
    GetVLTInterface GetConnectedVLTInterface CanonicalizeVltURI GetFileFromURI LookupVltErrorFormat
    RemoveFromVltCache TestAndStoreToVlt VLTDEFERCONNECTIONGET VLTDEFERCONNECTIONSET
    VLTGETLASTERRORSTRINGCODE VLTLOCKVLTFILE VLTUNLOCKVLTFILE VLTREMOVEFROMVLTCACHE""".split()


def call_entries(libraries, roots):
    stashroom = ctypes.CDLL(libraries + "/libstashroom.so")
    assert [name for name in STASHROOM_ENTRIES if not hasattr(stashroom, name)] == []
    assert not any(map(os.listdir, roots)), "loading has made a folder"

    stashroom.SetApplication(2)
    stashroom.GetAppParams.restype = ctypes.POINTER(c_int)
    stashroom.IsSaasEdition.restype = c_bool
    assert stashroom.GetAppParams()[0] == 2 and not stashroom.IsSaasEdition()

    stashroom.FormTempName.restype = c_char_p
    for number in range(4):
        name = stashroom.FormTempName(b"work", None).decode()
        assert name == f"{roots[number % 2]}/dorv{os.getpid()}/work.{number}"
        open(name, "x").close()

    path = ctypes.create_string_buffer(261)
    assert stashroom.ExpandFileSpecification(b"%TMP%/a/../b ", path, 13) == 0
    assert path.value.decode() == f"{roots[0]}/dorv{os.getpid()}/b"
    assert stashroom.GetFileFromURI(b"DORVCR:/a", path, 261) == 2

    secret, plain, length = c_void_p(), c_void_p(), c_int()
    assert stashroom.Encrypt(byref(secret), byref(length), b"sixteen letters.", 16) == 1
    assert stashroom.Decrypt(byref(plain), byref(length), secret, length) == 1
    assert ctypes.string_at(plain, length) == b"sixteen letters." != ctypes.string_at(secret, 16)

    casebook = ctypes.CDLL(libraries + "/libcasebook.so")
    assert (casebook.GETZCOMPRESSION(), casebook.GETASYNCHREADING()) == (0, 1)
    status = c_int64(-1)
    casebook.SETZCOMPRESSION(byref(c_int(3)), byref(status))
    casebook.SETASYNCHREADING(byref(c_int64(2)))
    assert (casebook.GETZCOMPRESSION(), casebook.GETASYNCHREADING()) == (1, 0)
    assert (status.value, casebook.GETZCOMPRESSIONOA()) == (0, 1)


if len(sys.argv) > 2:
    call_entries(sys.argv[1], sys.argv[2:])
else:
    with tempfile.TemporaryDirectory() as first, tempfile.TemporaryDirectory() as second:
        subprocess.run([sys.executable, "-B", *sys.argv, first, second], check=True,
                       env={"DORVTMPDIR": f"{first};{second}"})
        assert os.listdir(first) + os.listdir(second) == []
