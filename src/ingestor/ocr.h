#pragma once

#include "base/hex.h"
#include "base/result.h"

#include <span>
#include <string>
#include <vector>

// Text in pictures, read by Tesseract in a process of its own: a hostile picture can't harm this one. Without Tesseract
// or a language for it, ErrorCode::NotFound.
namespace vembra::ingestor {

bool can_recognize_text();

// The lines of text in an encoded image. None is no error, nor is an image too large to look at.
Result<std::string> recognize_image_text(ByteView image);

struct ScannedPage {
    size_t number; // from 1
    double width; // in points
};

struct RecognizedPage {
    size_t number; // from 1
    std::string text;
};

struct RecognizedPages {
    std::vector<RecognizedPage> pages; // those with text
    size_t looked_at = 0;
};

// The text of pages of a PDF file as they look: of the first of these, as many as some 15 seconds allow.
Result<RecognizedPages> recognize_pdf_pages(ByteView file, std::span<ScannedPage const>);

} // namespace vembra::ingestor
