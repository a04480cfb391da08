import { useSignal } from "@preact/signals";
import { call } from "../program";

/** Opens a file or a page where it belongs. Of what lies nowhere, such as a window's text, nothing is shown. */
export function OpenButton({ target }: { target: string }) {
  const problem = useSignal("");
  if (!/^(\/|https?:)/.test(target)) return null;
  const open = async () => {
    problem.value = "";
    try {
      await call("open_target_path_or_url", { target });
    } catch (error) {
      problem.value = (error as Error).message;
    }
  };
  return (
    <>
      <button type="button" class="do" onClick={open}>
        Open
      </button>
      {problem.value && <small role="alert">{problem.value}</small>}
    </>
  );
}
