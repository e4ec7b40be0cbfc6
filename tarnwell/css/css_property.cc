#include "tarnwell/css/css_property.h"

#include "tarnwell/css/css_parser.h"
#include "tarnwell/style/computed_style.h"
