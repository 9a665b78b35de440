#include "desktop/tray_icon.hpp"

#include <cairo.h>
#include <gdk/gdk.h>

#include <numbers>

namespace ravo::desktop {
namespace {

constexpr int kSize = 64;  // panels scale it down

void ellipse(cairo_t* draw, double x, double y, double rx, double ry) {
    cairo_save(draw);
    cairo_translate(draw, x, y);
    cairo_scale(draw, rx, ry);
    cairo_new_sub_path(draw);
    cairo_arc(draw, 0, 0, 1, 0, 2 * std::numbers::pi);
    cairo_restore(draw);
}

void head(cairo_t* draw) {
    ellipse(draw, 16, 18, 12.5, 11.5);
    for (const auto& [x, y] : {std::pair(9.0, 9.0),
                               {23.0, 9.0},
                               {4.6, 15.0},
                               {27.4, 15.0},
                               {5.2, 22.0},
                               {26.8, 22.0},
                               {11.0, 27.2},
                               {21.0, 27.2}})
        ellipse(draw, x, y, 4, 4);
    cairo_fill(draw);
    // The tuft of hair.
    cairo_move_to(draw, 11, 9);
    cairo_curve_to(draw, 11, 5, 13.5, 3.5, 16.5, 3);
    cairo_curve_to(draw, 18.5, 0.5, 22, 0, 24, 1.5);
    cairo_curve_to(draw, 22, 2, 21.5, 3.5, 22, 5.5);
    cairo_curve_to(draw, 23, 10.5, 11, 12.5, 11, 9);
    cairo_fill(draw);
}

void face(cairo_t* draw) {
    ellipse(draw, 16, 18, 9, 7.9);
    cairo_set_line_width(draw, 1.9);
    cairo_stroke(draw);
    ellipse(draw, 12.2, 16.8, 1.6, 2.2);
    ellipse(draw, 19.8, 16.8, 1.6, 2.2);
    cairo_fill(draw);
    cairo_move_to(draw, 13.7, 19.9);
    cairo_curve_to(draw, 15.2, 19.2, 16.8, 19.2, 18.3, 19.9);
    cairo_curve_to(draw, 18.3, 21, 17.8, 21.8, 16.7, 22.2);
    cairo_line_to(draw, 16.7, 23.6);
    cairo_line_to(draw, 15.3, 23.6);
    cairo_line_to(draw, 15.3, 22.2);
    cairo_curve_to(draw, 14.2, 21.8, 13.7, 21, 13.7, 19.9);
    cairo_fill(draw);
}

}  // namespace

Object<GdkPixbuf> tray_picture() {
    cairo_surface_t* surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, kSize, kSize);
    cairo_t* draw = cairo_create(surface);
    cairo_scale(draw, kSize / 32.0, kSize / 32.0);
    // This blue is visible on light and dark panels.
    cairo_set_source_rgb(draw, 0x4a / 255.0, 0x74 / 255.0, 0xd6 / 255.0);
    head(draw);
    cairo_set_operator(draw, CAIRO_OPERATOR_DEST_OUT);
    face(draw);
    cairo_destroy(draw);
    Object<GdkPixbuf> picture(gdk_pixbuf_get_from_surface(surface, 0, 0, kSize, kSize));
    cairo_surface_destroy(surface);
    return picture;
}

}  // namespace ravo::desktop
