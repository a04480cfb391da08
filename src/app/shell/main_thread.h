#pragma once

#include <functional>
#include <future>
#include <memory>

namespace vembra::app {

// Windows belong to the main thread. Work from others is queued for it; on the main thread it runs at once.
void run_on_main(std::function<void()>);

// The same for work whose result is needed. Never call it while holding a lock that the main thread may want.
template <typename Work> auto ask_main(Work&& work)
{
    using Value = std::invoke_result_t<Work>;
    auto const task = std::make_shared<std::packaged_task<Value()>>(std::forward<Work>(work));
    run_on_main([task] { (*task)(); });
    return task->get_future().get();
}

} // namespace vembra::app
