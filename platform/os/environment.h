// Environment variables. The system lets nobody read one while another is set; threads that go through here
// see to that. Hosts read them as well, so set one only where they ask for it.
#pragma once

#include <optional>
#include <string>

namespace os {

std::optional<std::string> GetEnvironmentVariable(const std::string& name);
// False when the system refuses. A variable that has the value already isn't touched.
bool SetEnvironmentVariable(const std::string& name, const std::string& value);

}  // namespace os
