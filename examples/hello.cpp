/*
 * Takes a string from the library, prints it and frees it there.
 */
#include <nyxsdk.h>

#include <cstdio>

int main()
{
    char* text = nyxsdk_cm_infra::NyxStrDup("The library is installed and answers.");
    std::puts(text);
    nyxsdk_cm_infra::NyxSdkFree(text);
}
