// All of libstashroom.so: the folders, temporary space and settings of a back-end program.
#pragma once

#include "stashroom/app_params.h"
#include "stashroom/cipher.h"
#include "stashroom/file_specifications.h"
#include "stashroom/message_queue.h"
#include "stashroom/path_finder.h"
#include "stashroom/product_information.h"
#include "stashroom/registry_map.h"
#include "stashroom/repository.h"
#include "stashroom/scrambler.h"
#include "stashroom/temporary_folders.h"
