// The search in archives without its window, so that it can be timed: search_bench FOLDER PATTERNS [TEXT]

#include <iostream>

#include "app/search/search_run.h"

int main(int count, char** arguments) {
    if (count < 3) return 2;
    SearchRequest request;
    request.folder = arguments[1];
    request.patterns = arguments[2];
    request.text = count > 3 ? arguments[3] : "";
    SearchRun search(request);
    search.run();
    const SearchNews news = search.takeNews();
    for (const CData& hit : news.hits) std::cout << hit.archive->path << '{' << hit.name << "}\n";
    for (const ArcFailure& failure : news.notSearched) std::cerr << failure.path << ": " << failure.reason << '\n';
    return news.notSearched.empty() && !news.hits.empty() ? 0 : 1;
}
