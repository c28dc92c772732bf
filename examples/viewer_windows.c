/* The viewer's window on Windows, which the library paints into. Escape ends it. */
#include <windows.h>
#include <windowsx.h>

#include "viewer.h"

static LRESULT CALLBACK answer(HWND window, UINT message, WPARAM what, LPARAM where) {
  static int x, y;
  POINT at = {GET_X_LPARAM(where), GET_Y_LPARAM(where)};
  int changed = 0;
  switch (message) {
    case WM_CREATE:
      open_plant(window, GetDC(window), 1000, 640);
      return 0;
    case WM_SIZE:
      if (what != SIZE_MINIMIZED) resize(GetDC(window), at.x, at.y), changed = 1;
      break;
    case WM_PAINT:
      paint();
      ValidateRect(window, NULL);
      return 0;
    case WM_LBUTTONDOWN:
    case WM_RBUTTONDOWN:
      SetCapture(window); /* also the movements beside it */
      x = at.x, y = at.y;
      return 0;
    case WM_LBUTTONUP:
    case WM_RBUTTONUP:
      ReleaseCapture();
      return 0;
    case WM_MOUSEMOVE:
      if (what & MK_LBUTTON)
        turn(at.x - x, at.y - y), changed = 1;
      else if (what & MK_RBUTTON)
        move(at.x - x, at.y - y), changed = 1;
      else
        changed = highlight(at.x, at.y);
      x = at.x, y = at.y;
      break;
    case WM_MOUSEWHEEL:
      ScreenToClient(window, &at);
      zoom(at.x, at.y, GET_WHEEL_DELTA_WPARAM(what) > 0), changed = 1;
      break;
    case WM_KEYDOWN:
      if (what == VK_ESCAPE) DestroyWindow(window);
      return 0;
    case WM_DESTROY:
      PostQuitMessage(0);
      return 0;
    default:
      return DefWindowProcW(window, message, what, where);
  }
  if (changed) InvalidateRect(window, NULL, FALSE); /* WM_PAINT follows when no other message waits */
  return 0;
}

int WINAPI WinMain(HINSTANCE program, HINSTANCE unused, PSTR arguments, int shown) {
  (void)unused, (void)arguments;
  WNDCLASSW kind = {0};
  kind.style = CS_OWNDC; /* the view is bound to it */
  kind.lpfnWndProc = answer;
  kind.hInstance = program;
  kind.hCursor = LoadCursor(NULL, IDC_ARROW);
  kind.lpszClassName = L"Plant";
  RegisterClassW(&kind);
  RECT area = {0, 0, 1000, 640};
  AdjustWindowRect(&area, WS_OVERLAPPEDWINDOW, FALSE);
  HWND window = CreateWindowW(L"Plant", L"Plant", WS_OVERLAPPEDWINDOW, CW_USEDEFAULT, CW_USEDEFAULT,
                              area.right - area.left, area.bottom - area.top, NULL, NULL, program, NULL);
  if (!window) return 1;
  ShowWindow(window, shown);
  MSG message;
  while (GetMessageW(&message, NULL, 0, 0) > 0) TranslateMessage(&message), DispatchMessageW(&message);
  rd_deleteAll();
  return 0;
}
