// A folder for the files of one test, in memory where the system has such a place: the tests flush a lot.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <map>
#include <string>
#include <unistd.h>
#include <vector>

class TestFolder {
public:
    TestFolder() {
        std::filesystem::path memory = "/dev/shm";
        bool there = access(memory.c_str(), W_OK) == 0;
        std::string name = (there ? memory : std::filesystem::temp_directory_path()) / "engine-XXXXXX";
        path_ = mkdtemp(name.data());
    }
    ~TestFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }
    TestFolder(const TestFolder &) = delete;
    TestFolder &operator=(const TestFolder &) = delete;
    std::string operator/(const std::string &name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};
