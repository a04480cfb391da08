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

// Other threads may share the object; it ends on the main thread all the same, whoever lets go of it last.
template <typename T> std::shared_ptr<T> share_from_main(std::unique_ptr<T> object)
{
    return {object.release(), [](T* object) { run_on_main([object] { delete object; }); }};
}

} // namespace vembra::app
