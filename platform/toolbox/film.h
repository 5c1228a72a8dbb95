// Films, and sounds of all kinds, played from their files.
#pragma once

#include <QImage>
#include <QWidget>
#include <memory>
#include <optional>
#include <string>

namespace toolbox {

// The first picture, waiting a few seconds at most. Null for a file that has sound only; nothing: it cannot
// be played.
std::optional<QImage> FilmPoster(const std::string &path);

// Shows a film over its field, with controls below. The volume stays for the next one.
class FilmPlayer : public QWidget {
public:
    FilmPlayer(QWidget *parent, const std::string &path);
    ~FilmPlayer() override;
    void place(const QRect &field, const QRect &area); // nothing of the field is seen beyond the area
    void showControls(bool shown);
    void toggle(); // plays from the start, or stops
    bool plays() const;
    void end(); // at once, also where it is deleted later

protected:
    void paintEvent(QPaintEvent *event) override;

private:
    int barHeight() const;

    struct State;
    std::unique_ptr<State> d;
};

} // namespace toolbox
