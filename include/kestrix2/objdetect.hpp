// Everything public of the object detection module, by subject.
#pragma once

#include "kestrix2/core.hpp"

#include "kestrix2/objdetect/cascade.hpp"
#include "kestrix2/objdetect/grouping.hpp"
