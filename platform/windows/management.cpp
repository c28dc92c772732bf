#include "platform/windows/management.h"

#include <wbemidl.h>

#include <atomic>
#include <memory>
#include <mutex>
#include <new>
#include <string>
#include <utility>

#include "platform/modules.h"
#include "platform/windows/wide.h"

namespace {

constexpr long patience = 5000;  // for each row, in milliseconds

struct Release {
  void operator()(IUnknown* object) const { object->Release(); }
};
template <class T>
using Com = std::unique_ptr<T, Release>;

// Whether somebody asks, and may go on.
struct Asking {
  std::mutex lock;
  HANDLE thread = nullptr;
  std::atomic<bool> ends = false;

  // False when the program ends.
  bool begin() {
    const std::lock_guard hold(lock);
    if (ends) return false;
    if (thread) CloseHandle(thread);
    thread = OpenThread(SYNCHRONIZE | THREAD_QUERY_LIMITED_INFORMATION, false, GetCurrentThreadId());
    return true;
  }
  void end() {
    const std::lock_guard hold(lock);
    ends = true;
    if (GetThreadId(thread) != GetCurrentThreadId()) WaitForSingleObject(thread, patience);
  }
};
Asking& asking() {
  static Asking& all = *new Asking;
  return all;
}

// A text as COM passes it between processes.
class ComText {
 public:
  explicit ComText(const std::wstring& text) : text_(SysAllocString(text.c_str())) {
    if (!text_) throw std::bad_alloc();
  }
  ~ComText() { SysFreeString(text_); }
  ComText(const ComText&) = delete;
  ComText& operator=(const ComText&) = delete;
  operator BSTR() const { return text_; }

 private:
  BSTR text_;
};

// What of a row is a text or a whole number.
WmiTable::Row readRow(IWbemClassObject& object) {
  WmiTable::Row row;
  object.BeginEnumeration(WBEM_FLAG_NONSYSTEM_ONLY);
  BSTR name = nullptr;
  VARIANT value;
  for (VariantInit(&value); object.Next(0, &name, &value, nullptr, nullptr) == WBEM_S_NO_ERROR; VariantClear(&value)) {
    const std::unique_ptr<OLECHAR, decltype(&SysFreeString)> owned(name, SysFreeString);
    if (value.vt == VT_BSTR && value.bstrVal) row[narrow(name)] = narrow(value.bstrVal);
    if (value.vt == VT_I4) row[narrow(name)] = int32_t(value.lVal);
  }
  return row;
}

class Connection {
 public:
  Connection() : com_(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED)) {}
  ~Connection() {
    services_ = nullptr;
    if (SUCCEEDED(com_)) CoUninitialize();
  }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  Machine::WmiStep open() {
    using Step = Machine::WmiStep;
    if (FAILED(com_)) return Step::Com;
    void* made = nullptr;
    if (FAILED(CoCreateInstance(__uuidof(WbemLocator), nullptr, CLSCTX_INPROC_SERVER, __uuidof(IWbemLocator), &made)))
      return Step::Locator;
    const Com<IWbemLocator> locator(static_cast<IWbemLocator*>(made));
    IWbemServices* services = nullptr;
    locator->ConnectServer(ComText(L"ROOT\\CIMV2"), nullptr, nullptr, nullptr, WBEM_FLAG_CONNECT_USE_MAX_WAIT, nullptr,
                           nullptr, &services);
    services_.reset(services);
    if (!services) return Step::Connection;
    const HRESULT allowed = CoSetProxyBlanket(services, RPC_C_AUTHN_WINNT, RPC_C_AUTHZ_NONE, nullptr,
                                              RPC_C_AUTHN_LEVEL_CALL, RPC_C_IMP_LEVEL_IMPERSONATE, nullptr, EOAC_NONE);
    return FAILED(allowed) ? Step::Security : Step::None;
  }

  WmiTable table(std::string_view name) const {
    if (asking().ends) return {WmiTable::Answer::Failed, {}};
    IEnumWbemClassObject* found = nullptr;
    services_->ExecQuery(ComText(L"WQL"), ComText(L"SELECT * FROM " + wide(name)),
                         WBEM_FLAG_FORWARD_ONLY | WBEM_FLAG_RETURN_IMMEDIATELY, nullptr, &found);
    if (!found) return {WmiTable::Answer::Failed, {}};
    const Com<IEnumWbemClassObject> objects(found);
    WmiTable table;
    for (;;) {
      IWbemClassObject* next = nullptr;
      ULONG count = 0;
      const HRESULT answer = objects->Next(patience, 1, &next, &count);
      const Com<IWbemClassObject> object(next);
      if (answer != WBEM_S_NO_ERROR || !object) return table;
      table.rows.push_back(readRow(*object));
    }
  }

 private:
  const HRESULT com_;
  Com<IWbemServices> services_;
};

}  // namespace

bool mayAsk() { return asking().begin(); }

WmiTables connectManagement(Machine::WmiStep& failure) {
  failure = Machine::WmiStep::Com;
  if (!mayAsk()) return {};
  const auto connection = std::make_shared<Connection>();
  failure = connection->open();
  if (failure != Machine::WmiStep::None) return {};
  return [connection](std::string_view name) { return connection->table(name); };
}

// The C library of the program calls it while all threads still run. This library's own end comes after they are
// stopped.
void endManagementInOrder() {
  for (const auto& [module, name] : {std::pair("ucrtbase.dll", "_crt_atexit"), {"msvcrt.dll", "_onexit"}})
    if (const auto atExit = reinterpret_cast<void* (*)(void (*)())>(functionOfModule(module, name)))
      atExit([] { asking().end(); });
}
