// The catalogue's pictures, drawn for this program and compiled in. They are sharp at every size.
//
//   toolbar      archives backup print find filter filter-off grouping lists tips help exit
//   collections  people books magazines audio video software medicines objects
//   record list  extent-normal extent-maximum
//   records      new delete duplicate sub-collection first previous next last
//   fields       lookup calendar
//   windows      archive report preview export recovery splash
#pragma once

#include <QIcon>
#include <QPixmap>

// Asserts that there is such a picture.
QIcon picture(const QString &name);

// The picture of the start and about window, 480 by 280 points, for a screen of the given scale.
QPixmap splashPicture(qreal scale = 1);
