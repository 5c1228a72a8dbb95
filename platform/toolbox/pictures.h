// Pictures in every form that containers hold: files of today, drawings of former systems. The bytes tell the
// form, and nothing in them is trusted.
#pragma once

#include <QImage>
#include <string_view>

class QPainter;

namespace toolbox {

// As it is shown at 100 %, upright; from its head alone. Empty: no picture that can be read.
QSize PictureSize(std::string_view picture);
// With so many dots, or with all that it has; drawings also with more. Large photographs are read in the
// smaller size at once. Null when it is damaged.
QImage DecodePicture(std::string_view picture, QSize dots = {});

// ---- Drawings: lists of what to draw, in the form 'PICT' and as metafiles of the kind WMF
QSize PictSize(std::string_view pict);
QSize MetafileSize(std::string_view metafile);
// Into 0, 0 and the drawing's size, as far as it can be read. False: nothing could.
bool DrawPict(std::string_view pict, QPainter &painter);
bool DrawMetafile(std::string_view metafile, QPainter &painter);

} // namespace toolbox
