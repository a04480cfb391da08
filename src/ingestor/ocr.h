#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <span>
#include <string>
#include <vector>

// Text in pictures, read by Tesseract in a process of its own: a hostile picture can't harm this one.
namespace vembra::ingestor {

// The lines of text in an encoded image. None is no error, nor is an image too large to look at.
Result<std::string> recognize_image_text(ByteView image);

struct RecognizedPage {
    size_t number; // from 1
    std::string text;
};

// The text of the first pages of a PDF file as they look, as many as some 15 seconds allow. `page_widths` are in
// points.
Result<std::vector<RecognizedPage>> recognize_pdf_pages(ByteView file, std::span<double const> page_widths);

} // namespace vembra::ingestor
