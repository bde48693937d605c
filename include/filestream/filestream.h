// All of libfilestream.so: files and streams, plain, compressed or enciphered.
#pragma once

#include "filestream/block_codecs.h"
#include "filestream/block_table.h"
#include "filestream/compressed_stream.h"
#include "filestream/file_stream.h"
#include "filestream/positional_file.h"
#include "filestream/reference_count.h"
#include "filestream/stream_buffer.h"
#include "filestream/system_file_exception.h"
#include "filestream/workers.h"
