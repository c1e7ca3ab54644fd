/*
 * Version numbers for the preprocessor; the string repeats them by hand, so change both.
 */
#pragma once

#define KX_VERSION_MAJOR 4
#define KX_VERSION_MINOR 0
#define KX_VERSION_REVISION 0
#define KX_VERSION "4.0.0"
