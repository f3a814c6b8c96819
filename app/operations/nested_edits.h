#pragma once

class CKAVORODoc;
struct TabData;

// WriteBackOpenedItems for the user who comes back to the shown archive. When that lies in another one, the question
// names both, and a Yes means both: he may copy or send the outer one next. A site, a large archive, and one that lacks
// earlier changes already wait for a question of their own.
void WriteBackThroughout(CKAVORODoc& document, TabData& shown);
