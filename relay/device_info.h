#pragma once

#include <string>
#include <string_view>

namespace relay {

// Turns the property list in which a phone describes itself into text for the log, cut short after
// some thousand characters. What isn't a binary property list counts as text already.
//
// Made for lists from anywhere: in a binary one objects refer to each other, so that a reader which
// builds the whole tree can be sent round in circles or made to fill the memory from 200 bytes.
std::string DescribeDeviceInfo(std::string_view property_list);

}  // namespace relay
