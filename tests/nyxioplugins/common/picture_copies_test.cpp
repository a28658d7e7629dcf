#include "nyxfilesdk/nyxioplugins/common/picture_copies.h"

#include "nyxfilesdk/scene/shading/texture.h"
#include "tests/scene/scene_fixture.h"
#include "tests/temporary_folder.h"

#include <fstream>

namespace
{

class PictureCopies : public SceneTest
{};

TEST_F(PictureCopies, NamesAreShortUniqueAndNeverThoseOfOtherFiles)
{
    const KTemporaryFolder from, to;
    std::filesystem::create_symlink(from / "victim", to / "link.png");
    KString message;
    KPictureCopies copies((to / "").c_str(), KPictureCopies::eShortNames, message);
    copies.Reserve("OUT.vts");
    const std::pair<const char*, const char*> cases[] = {{"ninechars.tg", "ninechars.tg"},
                                                         {"long.picture.png", "long.pic.png"},
                                                         {"long.picnic.png", "long.pi1.png"},
                                                         {"LONG.PIC.PNG", "LONG.PI2.PNG"},
                                                         {"long.picture.png", "long.pic.png"},
                                                         {"a_long_one.tiff", "a_long_.tiff"},
                                                         {"sieben_öl.png", "sieben_.png"},
                                                         {"link.png", "link1.png"},
                                                         {"out.vts", "out1.vts"}};
    for (const auto& [source, name] : cases) {
        std::ofstream(from / source) << source;
        KNyxTexture* texture = KNyxTexture::Create(mManager, "");
        texture->SetFileName((from / source).c_str());
        EXPECT_STREQ(copies.Add(*texture), name);
        std::string content;
        std::ifstream(to / name) >> content;
        EXPECT_EQ(content, source);
    }
    EXPECT_STREQ(message, "");
    // That there is a file of its name tells nothing of whose it is.
    EXPECT_STREQ(copies.Add(KString(from / "lost.png")), "lost.png");
    std::ofstream(to / "kept.png") << "another";
    EXPECT_STREQ(copies.Add(KString(from / "kept.png")), "kept.png");
    EXPECT_EQ(KString::ViewOf(message), "Unable to locate texture file \"" + from / "lost.png" + "\".\n" +
                                            "Unable to locate texture file \"" + from / "kept.png" + "\".\n");
    EXPECT_FALSE(std::filesystem::exists(from / "victim"));
}

} // namespace
