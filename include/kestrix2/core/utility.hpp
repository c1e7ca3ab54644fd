// What everything else rests on, by subject.
#pragma once

// Errors, checks and messages
#include "kestrix2/core/check.hpp"
#include "kestrix2/core/error.hpp"
#include "kestrix2/core/logging.hpp"
#include "kestrix2/core/trace.hpp"

// Memory, threads, files and the machine
#include "kestrix2/core/configuration.hpp"
#include "kestrix2/core/datafile.hpp"
#include "kestrix2/core/filesystem.hpp"
#include "kestrix2/core/memory.hpp"
#include "kestrix2/core/parallel.hpp"
#include "kestrix2/core/system.hpp"
#include "kestrix2/core/tls.hpp"
