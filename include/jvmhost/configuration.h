// Reading jvmcfg.ini, which may say where Java lies and how to start it. "Home" is the folder of
// the back end's libraries. What is missing gives empty results and no report.
#pragma once

#include <string>
#include <vector>

#pragma GCC visibility push(default)

class ConfigReader {
 public:
  virtual ~ConfigReader();

  // Fills `buffer` with zeros, writes into it and returns the bytes written: for an empty `section`
  // the names of all sections and for an empty `key` those of the section's keys, each with a zero
  // behind it, as many as fit; else the value, cut to size - 1 bytes. The first section and key
  // that begin with the names given count, in either case. `defaultValue` is not used.
  int Read(const char* section, const char* key, const char* defaultValue, char* buffer, int size,
           const char* path) const;
};

class JVMConfigReader : public ConfigReader {
 public:
  // Reads jvmcfg.ini in home.
  JVMConfigReader();
  // Takes another folder, which ends with "/", for home.
  explicit JVMConfigReader(std::string home);
  ~JVMConfigReader() override;

  const std::string& GetHome() const { return home_; }
  void GetJVMLibraryPath(std::string& path) const;
  // The library path, the class path, the startup parameters and the temporary folder. Returns
  // their number.
  int GetJVMOptions(std::vector<std::string>& options) const;

 private:
  std::string home_;
};

#pragma GCC visibility pop
