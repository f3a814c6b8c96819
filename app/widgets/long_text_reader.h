#pragma once

class LongText;

// Lets screen readers read a LongText letter by letter, as they read Qt's own text controls.
void OfferLongTextToReaders();
void TellReadersOfCaret(LongText* view);
