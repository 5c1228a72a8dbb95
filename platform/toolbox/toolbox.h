// The ground that the runtime stands on. Each header says what it does; a source includes those it needs.
//
//     canvas.h       drawing on windows, paper and pictures
//     geometry.h     points and rectangles
//     scaling.h      zoom and resolution
//     fonts.h        fonts by number
//     colours.h      the palette and colours for drawing
//     windows.h      windows with a canvas, scroll bars, following the mouse
//     events.h       waiting for events inside a call
//     menus.h        menus and keys by command numbers
//     controls.h     buttons and frames that are drawn
//     cursors.h      the mouse pointer
//     sound.h        playing and recording
//     film.h         films and other sounds, from their files
//     pictures.h     pictures of all kinds, read from their bytes
//     clipboard.h    the clipboard and drags
//     richtext.h     texts with styles, as other programs know them
//     filedialogs.h  opening and saving
//     styledtext.h   texts with styles: drawing and editing
//     texts.h        the runtime's texts
//     numbers.h      calculating and writing numbers
//     locale.h       dates, times and numbers as people write them
//     bytes.h        reading and writing stored records
//     stack.h        how deep functions may call each other
//
// Settings are read and written through platform/profile; texts, dialogs and menus come from
// platform/resources.
//
// All of it stands in namespace toolbox. A folder above takes it in its own namespace, in its headers:
//     namespace documents {
//     using namespace toolbox;
// The next one does the same with `documents`, and so sees both.
#pragma once
