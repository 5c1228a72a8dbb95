// Pictures, sounds and styles as damaged files and other programs may give them. The first byte tells who
// reads them.
#include "platform/toolbox/offscreen_fuzz.h"
#include "platform/toolbox/pictures.h"
#include "platform/toolbox/postscript.h"
#include "platform/toolbox/sound.h"
#include "platform/toolbox/styledtext.h"

#include <QPainter>

using namespace toolbox;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size) {
    if (size == 0) return 0;
    const std::string_view bytes(reinterpret_cast<const char *>(data) + 1, size - 1);
    QImage canvas(60, 40, QImage::Format_ARGB32_Premultiplied);
    canvas.fill(Qt::transparent);
    QPainter painter(&canvas);
    switch (data[0] % 4) {
    case 0:
        PictSize(bytes);
        DrawPict(bytes, painter);
        break;
    case 1:
        MetafileSize(bytes);
        DrawMetafile(bytes, painter);
        break;
    case 2:
        PostScriptBounds(bytes);
        break; // its program is Ghostscript's
    default: {
        Bytes sound;
        WaveToSnd(Bytes(bytes), sound);
        StyledText text;
        SwapStyleScrap(bytes, text.styles);
        QTESwapParaScrap(bytes, text.paras);
        QTEClearXStyle(text.styles);
    }
    }
    return 0;
}
