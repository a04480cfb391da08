import { call } from "../program";

/** Opens a file or a page where it belongs. Of what lies nowhere, such as a window's text, nothing is shown. */
export function OpenButton({ target }: { target: string }) {
  if (!/^(\/|https?:)/.test(target)) return null;
  return (
    <button type="button" class="do" onClick={() => call("open_target_path_or_url", { target })}>
      Open
    </button>
  );
}
