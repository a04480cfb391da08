// Which vault is open, where there are several.
import { call, listen } from "../program";
import { session } from "./account";
import { teams } from "./teams";

listen("vault-changed", () => location.reload()); // all that the page shows is of the vault before

// A team may be called anything, also like the user's own memory.
const isShared = (vaultId: string) =>
  teams.value.some(({ spaceId, controlPlaneUrl }) => controlPlaneUrl && `space:${spaceId}` === vaultId);

/** Stands beside the places once there is more than one. */
export function Vaults() {
  if (!session.value || session.value.availableVaults.length < 2) return null;
  const { availableVaults, activeVaultId } = session.value;
  return (
    <section aria-label="Vaults">
      {availableVaults.map(({ vaultId, displayName }) => (
        <button
          type="button"
          key={vaultId}
          aria-current={vaultId === activeVaultId ? "true" : undefined}
          onClick={() => vaultId !== activeVaultId && call("switch_active_vault", { vaultId })}
        >
          {displayName}
          {isShared(vaultId) && <small>Your team reads it</small>}
        </button>
      ))}
    </section>
  );
}
