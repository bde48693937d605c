// Settings of an installation: the INI file "dorvprod.inf" beside the libraries, and components
// that the registry store knows of. What is missing or unreadable reads as empty, or false.
#pragma once

#include <string>

#include "hostlayer/file_name.h"

#pragma GCC visibility push(default)

class INIReaderImpl {
 public:
  virtual ~INIReaderImpl();

  // `section` has its brackets. Case counts, and the section's last line for the key wins.
  ExtNameStr getKey(const ExtNameStr& file, const char* section, const char* key) const;
};

class DORVProdReader {
 public:
  DORVProdReader();
  // Reads another file of the executable folder.
  explicit DORVProdReader(const char* fileName);
  virtual ~DORVProdReader();

  ExtNameStr getKey(const char* section, const char* key) const;
  // Where the folders begin that several products share: a full path that ends with "/", or
  // empty. The first one found holds for the process.
  const ExtNameStr& getCommonRootPath() const;
  bool startJVM() const;

 private:
  INIReaderImpl reader_;
  std::string fileName_;
};

extern "C" {
// The data-model component, from major version 3 on.
bool IsGLEMInstalled();
// In spite of its name, asks for version 2.0.
bool IsDotNet1_1Installed();
}

#pragma GCC visibility pop
