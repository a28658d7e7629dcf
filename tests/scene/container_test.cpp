/*
 * Checks that a container comes with a template named like itself, and that a template reads from
 * its XML file the names of the templates it extends.
 */
#include "tests/scene/scene_fixture.h"

#include "nyxfilesdk/scene/container.h"
#include "tests/temporary_folder.h"

#include <fstream>

using Container = SceneTest;

TEST_F(Container, HasATemplateOfItsName)
{
    KNyxContainer* container = KNyxContainer::Create(mManager, "car");
    EXPECT_STREQ(container->GetContainerTemplate()->GetName(), "car");
    EXPECT_STREQ(container->GetContainerTemplate()->GetTemplateName(), "car");
    EXPECT_STREQ(container->GetFirstProperty().GetName(), "templateName");
    EXPECT_FALSE(container->GetContainerTemplate()->SetTemplatePath(""));
    EXPECT_TRUE(container->GetContainerTemplate()->SetTemplatePath("wheel.template"));

    KNyxProperty speed = container->CreateProperty("speed", DTDouble, "Speed");
    // A second request for the name returns the existing property, whatever label it brings.
    EXPECT_EQ(container->CreateProperty("speed", DTDouble, ""), speed);
}

TEST_F(Container, ReadsWhatItsTemplateExtends)
{
    KTemporaryFolder folder;
    KNyxContainerTemplate* containerTemplate = KNyxContainerTemplate::Create(mManager, "car");
    containerTemplate->SetTemplatePath((folder / "car.template").c_str());
    // The cases build on each other, because a text that is rejected leaves the names of the one
    // before. The third has the wrong root and the fourth is cut short, so both still give the D
    // of the second. In the last, the entity adds nothing to the name, and the element without an
    // attribute gives an empty one.
    const std::pair<const char*, const char*> cases[] = {
        {"<templates><template><extends template='B'/>x<extends template='C'/></template></templates>",
         "B C "},
        {"<templates><template><extends template='D'/></template><template/></templates>", "D "},
        {"<template><template><extends template='E'/></template></template>", "D "},
        {"<templates><template><extends template='F'/></template>", "D "},
        {"<!DOCTYPE templates [<!ENTITY big 'G'>]>"
         "<templates><template><extends template='&big;H'/><extends/></template></templates>",
         "H  "},
    };
    for (auto [text, names] : cases) {
        // The temporary stream closes at the end of this statement, so the text is in the file
        // before it is parsed.
        std::ofstream(folder / "car.template") << text;
        containerTemplate->ParseTemplateFile();
        KString found;
        for (const KString& name : containerTemplate->GetExtendTemplateNames())
            found += name + " ";
        EXPECT_STREQ(found, names) << text;
    }
}
