#pragma once

// What an input method composes goes into the field where it was begun, once, before a click elsewhere takes effect,
// and into no text that is only read. Qt offers input methods its read-only fields, too. And when a click or a new
// window ends a composition, Qt gives its text to the field, but IBus sends it a second time, to whichever field has
// the keyboard by then. A field in which something is composed is not completed from other names any more. Where only
// numbers can be typed, input methods are off. What is being composed when another window comes to the front stays;
// what was deleted while it was composed does not come back.
void KeepCompositionsInPlace();

// What is being composed becomes part of its field's text now, as it is.
void EndComposition();
