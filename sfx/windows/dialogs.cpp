/*
 * Builds its dialogs as templates in memory and runs them. ShowQuestion lays out a text, an
 * optional field and buttons, then blocks until questionProcedure has put the field's text into
 * the Question and ended the dialog with the button's id. OpenProgressWindow returns at once; its
 * window gets its messages through ShowProgress, so the caller must call that regularly for Cancel
 * to work.
 */
#include "sfx/windows/dialogs.h"

// These need windows.h before them.
#include <commctrl.h>
#include <shlobj.h>

namespace {

constexpr int textId = 100, fieldId = 101, browseId = 102, barId = 103, ownIcon = 1;
constexpr short width = 280, margin = 8, buttonWidth = 60, rowHeight = 14, gap = 4;

// The layout that Windows reads as DLGTEMPLATE, with a DLGITEMTEMPLATE for each control, collected
// in 16-bit units, the size of wchar_t here.
class Template {
public:
    Template(const std::wstring& title, short height) {
        number(WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME | DS_CENTER | DS_SETFONT | DS_SETFOREGROUND);
        number(WS_EX_APPWINDOW);
        m_words.append({0, 0, 0, width, static_cast<wchar_t>(height), 0, 0});  // controls, place, menu, class
        text(title);
        m_words += wchar_t{9};
        text(L"MS Shell Dlg 2");
    }

    // The box is left, top, width and height in dialog units. Tab moves through the controls in
    // the order they are added.
    void add(const wchar_t* kind, const std::wstring& label, int id, DWORD style, std::initializer_list<int> box) {
        if (m_words.size() % 2) m_words += L'\0';  // each begins at a multiple of four bytes
        number(WS_CHILD | WS_VISIBLE | style);
        number(0);
        for (const int value : box) m_words += static_cast<wchar_t>(value);
        m_words += static_cast<wchar_t>(id);
        text(kind);
        text(label);
        m_words += L'\0';
        ++m_words[countAt];
    }

    const DLGTEMPLATE* get() const { return reinterpret_cast<const DLGTEMPLATE*>(m_words.data()); }

private:
    // Style and extended style take two units each, 0 to 3, so the count of controls is unit 4.
    static constexpr size_t countAt = 4;
    void number(DWORD value) { m_words.append({LOWORD(value), HIWORD(value)}); }
    void text(const std::wstring& value) { m_words.append(value.c_str(), value.size() + 1); }

    std::wstring m_words;
};

void showOwnIcon(HWND dialog) {
    const HICON icon = LoadIconW(GetModuleHandleW(nullptr), MAKEINTRESOURCEW(ownIcon));
    SendMessageW(dialog, WM_SETICON, ICON_BIG, reinterpret_cast<LPARAM>(icon));
}

void browse(HWND dialog) {
    // The new dialog style needs COM on this thread.
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    BROWSEINFOW request{.hwndOwner = dialog, .ulFlags = BIF_RETURNONLYFSDIRS | BIF_NEWDIALOGSTYLE};
    ITEMIDLIST* const chosen = SHBrowseForFolderW(&request);
    wchar_t path[MAX_PATH];
    if (chosen && SHGetPathFromIDListW(chosen, path)) SetDlgItemTextW(dialog, fieldId, path);
    CoTaskMemFree(chosen);
}

INT_PTR CALLBACK questionProcedure(HWND dialog, UINT message, WPARAM word, LPARAM pointer) {
    if (message == WM_INITDIALOG) {
        // The Question from ShowQuestion arrives with this message alone, so it is kept for the
        // later ones.
        SetWindowLongPtrW(dialog, DWLP_USER, pointer);
        showOwnIcon(dialog);
        return TRUE;
    }
    // The field reports its changes as commands too, which must not end the dialog.
    if (message != WM_COMMAND || LOWORD(word) == fieldId) return FALSE;
    if (LOWORD(word) == browseId) return browse(dialog), TRUE;
    // Escape and the close box arrive here as IDCANCEL, so typed is replaced then as well; without
    // a field it becomes empty.
    std::wstring& typed = reinterpret_cast<Question*>(GetWindowLongPtrW(dialog, DWLP_USER))->typed;
    // One more for the closing zero: for 4 characters the size is 5, and the second resize cuts it
    // back to the 4 copied.
    typed.resize(GetWindowTextLengthW(GetDlgItem(dialog, fieldId)) + 1);
    typed.resize(GetDlgItemTextW(dialog, fieldId, typed.data(), static_cast<int>(typed.size())));
    EndDialog(dialog, LOWORD(word));
    return TRUE;
}

INT_PTR CALLBACK progressProcedure(HWND dialog, UINT message, WPARAM word, LPARAM) {
    if (message == WM_INITDIALOG) showOwnIcon(dialog);
    // A modeless dialog is destroyed, not ended with EndDialog; ShowProgress then finds it gone.
    if (message == WM_COMMAND && LOWORD(word) == IDCANCEL) DestroyWindow(dialog);
    return message == WM_INITDIALOG || message == WM_COMMAND;
}

}  // namespace

int ShowQuestion(Question& question) {
    constexpr int inner = width - 2 * margin, fieldTop = margin + rowHeight, buttonsTop = 46;
    const bool hasField = question.field != Question::None;
    Template layout(question.title, buttonsTop + rowHeight + margin);
    // Above a field the text gets 14 - 4 = 10 units, enough for one line; otherwise 46 - 8 - 4 =
    // 34.
    layout.add(WC_STATICW, question.text, textId, SS_NOPREFIX | SS_EDITCONTROL,
               {margin, margin, inner, hasField ? rowHeight - gap : buttonsTop - margin - gap});
    if (hasField) {
        const bool isFolder = question.field == Question::Folder;
        layout.add(WC_EDITW, question.typed, fieldId,
                   WS_BORDER | WS_TABSTOP | ES_AUTOHSCROLL | (isFolder ? 0 : ES_PASSWORD),
                   {margin, fieldTop, isFolder ? inner - buttonWidth - gap : inner, rowHeight});
        if (isFolder) {
            layout.add(WC_BUTTONW, L"参照(&B)...", browseId, WS_TABSTOP,
                       {width - margin - buttonWidth, fieldTop, buttonWidth, rowHeight});
        }
    }
    // Aligns the buttons to the right: two begin at 280 - 8 + 4 - 2 * 64 = 148 and at 212, and the
    // last ends at 272, where the margin begins.
    int left = width - margin + gap - static_cast<int>(question.buttons.size()) * (buttonWidth + gap);
    for (const Question::Button& button : question.buttons) {
        const DWORD style = WS_TABSTOP | (&button == question.buttons.data() ? BS_DEFPUSHBUTTON : 0);
        layout.add(WC_BUTTONW, button.text, button.id, style, {left, buttonsTop, buttonWidth, rowHeight});
        left += buttonWidth + gap;
    }
    const INT_PTR answer = DialogBoxIndirectParamW(GetModuleHandleW(nullptr), layout.get(), nullptr, questionProcedure,
                                                   reinterpret_cast<LPARAM>(&question));
    // 0 and -1 mean that the dialog could not be shown, so button ids must be above 0.
    return answer > 0 ? static_cast<int>(answer) : IDCANCEL;
}

HWND OpenProgressWindow(const std::wstring& title) {
    // Registers the class of the bar, without which the window could not be created.
    InitCommonControls();
    Template layout(title, 2 * margin + rowHeight);
    layout.add(PROGRESS_CLASSW, L"", barId, 0, {margin, margin, width - 2 * margin - buttonWidth - gap, rowHeight});
    layout.add(WC_BUTTONW, L"キャンセル", IDCANCEL, WS_TABSTOP,
               {width - margin - buttonWidth, margin, buttonWidth, rowHeight});
    const HWND window = CreateDialogIndirectW(GetModuleHandleW(nullptr), layout.get(), nullptr, progressProcedure);
    ShowWindow(window, SW_SHOW);
    return window;
}

bool ShowProgress(HWND window, int percent) {
    SendDlgItemMessageW(window, barId, PBM_SETPOS, percent, 0);
    // Takes what is waiting and does not block. IsDialogMessageW handles the keys, such as Escape
    // for Cancel.
    for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) {
        if (!IsDialogMessageW(window, &message)) DispatchMessageW(&message);
    }
    return IsWindow(window);
}
