// A host may include other headers before nyxsdk.h, and their macros change what stands in it. So it has none
// of the names that Qt defines, nor those of X11's Xlib.h and Xutil.h but for PropertyNotify, which hosts
// override. Left out are names that begin with Q or X.
#pragma GCC poison emit foreach forever signals slots METHOD SIGNAL SLOT
#pragma GCC poison Above AllHints AllPlanes AllTemporary AllValues AllocAll AllocNone AllowExposures
#pragma GCC poison AlreadyGrabbed Always AnyButton AnyKey AnyModifier AnyPropertyType ArcChord ArcPieSlice
#pragma GCC poison AsyncBoth AsyncKeyboard AsyncPointer AutoRepeatModeDefault AutoRepeatModeOff
#pragma GCC poison AutoRepeatModeOn BadAccess BadAlloc BadAtom BadColor BadCursor BadDrawable BadFont BadGC
#pragma GCC poison BadIDChoice BadImplementation BadLength BadMatch BadName BadPixmap BadRequest BadValue
#pragma GCC poison BadWindow Below BitmapBitOrder BitmapFileInvalid BitmapNoMemory BitmapOpenFailed BitmapPad
#pragma GCC poison BitmapSuccess BitmapUnit BlackPixel BlackPixelOfScreen Bool BottomIf Button1 Button1Mask
#pragma GCC poison Button1MotionMask Button2 Button2Mask Button2MotionMask Button3 Button3Mask
#pragma GCC poison Button3MotionMask Button4 Button4Mask Button4MotionMask Button5 Button5Mask
#pragma GCC poison Button5MotionMask ButtonMotionMask ButtonPress ButtonPressMask ButtonRelease
#pragma GCC poison ButtonReleaseMask CWBackPixel CWBackPixmap CWBackingPixel CWBackingPlanes CWBackingStore
#pragma GCC poison CWBitGravity CWBorderPixel CWBorderPixmap CWBorderWidth CWColormap CWCursor CWDontPropagate
#pragma GCC poison CWEventMask CWHeight CWOverrideRedirect CWSaveUnder CWSibling CWStackMode CWWidth
#pragma GCC poison CWWinGravity CWX CWY CapButt CapNotLast CapProjecting CapRound CellsOfScreen CenterGravity
#pragma GCC poison CirculateNotify CirculateRequest ClientMessage ClipByChildren ColormapChangeMask
#pragma GCC poison ColormapInstalled ColormapNotify ColormapUninstalled Complex ConfigureNotify
#pragma GCC poison ConfigureRequest ConnectionNumber ControlMapIndex ControlMask Convex CoordModeOrigin
#pragma GCC poison CoordModePrevious CopyFromParent CreateNotify CurrentTime CursorShape DefaultBlanking
#pragma GCC poison DefaultColormap DefaultColormapOfScreen DefaultDepth DefaultDepthOfScreen DefaultExposures
#pragma GCC poison DefaultGC DefaultGCOfScreen DefaultRootWindow DefaultScreen DefaultScreenOfDisplay
#pragma GCC poison DefaultVisual DefaultVisualOfScreen DestroyAll DestroyNotify DirectColor DisableAccess
#pragma GCC poison DisableScreenInterval DisableScreenSaver DisplayCells DisplayHeight DisplayHeightMM
#pragma GCC poison DisplayOfScreen DisplayPlanes DisplayString DisplayWidth DisplayWidthMM DoBlue DoGreen
#pragma GCC poison DoRed DoesBackingStore DoesSaveUnders DontAllowExposures DontCareState DontPreferBlanking
#pragma GCC poison EastGravity EnableAccess EnterNotify EnterWindowMask EvenOddRule EventMaskOfScreen Expose
#pragma GCC poison ExposureMask False FamilyChaos FamilyDECnet FamilyInternet FamilyInternet6
#pragma GCC poison FamilyServerInterpreted FillOpaqueStippled FillSolid FillStippled FillTiled
#pragma GCC poison FirstExtensionError FocusChangeMask FocusIn FocusOut FontChange FontLeftToRight
#pragma GCC poison FontRightToLeft ForgetGravity GCArcMode GCBackground GCCapStyle GCClipMask GCClipXOrigin
#pragma GCC poison GCClipYOrigin GCDashList GCDashOffset GCFillRule GCFillStyle GCFont GCForeground GCFunction
#pragma GCC poison GCGraphicsExposures GCJoinStyle GCLastBit GCLineStyle GCLineWidth GCPlaneMask GCStipple
#pragma GCC poison GCSubwindowMode GCTile GCTileStipXOrigin GCTileStipYOrigin GXand GXandInverted GXandReverse
#pragma GCC poison GXclear GXcopy GXcopyInverted GXequiv GXinvert GXnand GXnoop GXnor GXor GXorInverted
#pragma GCC poison GXorReverse GXset GXxor GenericEvent GrabFrozen GrabInvalidTime GrabModeAsync GrabModeSync
#pragma GCC poison GrabNotViewable GrabSuccess GraphicsExpose GravityNotify GrayScale HeightMMOfScreen
#pragma GCC poison HeightOfScreen HeightValue HostDelete HostInsert IconMaskHint IconPixmapHint
#pragma GCC poison IconPositionHint IconWindowHint IconicState ImageByteOrder InactiveState IncludeInferiors
#pragma GCC poison InputFocus InputHint InputOnly InputOutput IsCursorKey IsFunctionKey IsKeypadKey
#pragma GCC poison IsMiscFunctionKey IsModifierKey IsPFKey IsPrivateKeypadKey IsUnmapped IsUnviewable
#pragma GCC poison IsViewable JoinBevel JoinMiter JoinRound KBAutoRepeatMode KBBellDuration KBBellPercent
#pragma GCC poison KBBellPitch KBKey KBKeyClickPercent KBLed KBLedMode KeyPress KeyPressMask KeyRelease
#pragma GCC poison KeyReleaseMask KeymapNotify KeymapStateMask LASTEvent LSBFirst LastExtensionError
#pragma GCC poison LastKnownRequestProcessed LeaveNotify LeaveWindowMask LedModeOff LedModeOn LineDoubleDash
#pragma GCC poison LineOnOffDash LineSolid LockMapIndex LockMask LowerHighest MSBFirst MapNotify MapRequest
#pragma GCC poison MappingBusy MappingFailed MappingKeyboard MappingModifier MappingNotify MappingPointer
#pragma GCC poison MappingSuccess MaxCmapsOfScreen MinCmapsOfScreen Mod1MapIndex Mod1Mask Mod2MapIndex
#pragma GCC poison Mod2Mask Mod3MapIndex Mod3Mask Mod4MapIndex Mod4Mask Mod5MapIndex Mod5Mask MotionNotify
#pragma GCC poison NeedFunctionPrototypes NeedNestedPrototypes NeedVarargsPrototypes NeedWidePrototypes
#pragma GCC poison NextRequest NoEventMask NoExpose NoSymbol NoValue Nonconvex None NormalState
#pragma GCC poison NorthEastGravity NorthGravity NorthWestGravity NotUseful NotifyAncestor NotifyDetailNone
#pragma GCC poison NotifyGrab NotifyHint NotifyInferior NotifyNonlinear NotifyNonlinearVirtual NotifyNormal
#pragma GCC poison NotifyPointer NotifyPointerRoot NotifyUngrab NotifyVirtual NotifyWhileGrabbed Opposite
#pragma GCC poison OwnerGrabButtonMask PAllHints PAspect PBaseSize PMaxSize PMinSize PPosition PResizeInc
#pragma GCC poison PSize PWinGravity ParentRelative PlaceOnBottom PlaceOnTop PlanesOfScreen
#pragma GCC poison PointerMotionHintMask PointerMotionMask PointerRoot PointerWindow PreferBlanking
#pragma GCC poison PropModeAppend PropModePrepend PropModeReplace PropertyChangeMask PropertyDelete
#pragma GCC poison PropertyNewValue ProtocolRevision ProtocolVersion PseudoColor QLength QueuedAfterFlush
#pragma GCC poison QueuedAfterReading QueuedAlready RaiseLowest RectangleIn RectangleOut RectanglePart
#pragma GCC poison ReleaseByFreeingColormap ReparentNotify ReplayKeyboard ReplayPointer ResizeRedirectMask
#pragma GCC poison ResizeRequest RetainPermanent RetainTemporary RevertToNone RevertToParent
#pragma GCC poison RevertToPointerRoot RootWindow RootWindowOfScreen ScreenCount ScreenOfDisplay
#pragma GCC poison ScreenSaverActive ScreenSaverReset SelectionClear SelectionNotify SelectionRequest
#pragma GCC poison ServerVendor SetModeDelete SetModeInsert ShiftMapIndex ShiftMask SouthEastGravity
#pragma GCC poison SouthGravity SouthWestGravity StateHint StaticColor StaticGravity StaticGray Status
#pragma GCC poison StippleShape StructureNotifyMask SubstructureNotifyMask SubstructureRedirectMask Success
#pragma GCC poison SyncBoth SyncKeyboard SyncPointer TileShape TopIf True TrueColor USPosition USSize
#pragma GCC poison UnmapGravity UnmapNotify Unsorted VendorRelease VisibilityChangeMask
#pragma GCC poison VisibilityFullyObscured VisibilityNotify VisibilityPartiallyObscured VisibilityUnobscured
#pragma GCC poison VisualAllMask VisualBitsPerRGBMask VisualBlueMaskMask VisualClassMask
#pragma GCC poison VisualColormapSizeMask VisualDepthMask VisualGreenMaskMask VisualIDMask VisualNoMask
#pragma GCC poison VisualRedMaskMask VisualScreenMask WestGravity WhenMapped WhitePixel WhitePixelOfScreen
#pragma GCC poison WidthMMOfScreen WidthOfScreen WidthValue WindingRule WindowGroupHint WithdrawnState
#pragma GCC poison YNegative YSorted YValue YXBanded YXSorted ZPixmap ZoomState

#include "nyxfilesdk/nyxsdk.h"
