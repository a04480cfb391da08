// Which vault is open, where there are several.
import { call, listen } from "../program";
import { session } from "./account";

listen("vault-changed", () => location.reload()); // all that the page shows is of the vault before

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
        </button>
      ))}
    </section>
  );
}
