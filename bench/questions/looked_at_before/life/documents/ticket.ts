// Lanternfish: a ticket the crew can check without network
export interface Ticket {
  id: string;
  crossing: string;
  passengers: number;
  bicycles: number;
  signature: string;
}

// the key changes every night at 03:30, when no ship sails
export const KEY_CHANGE = "03:30";

export const MAX_BICYCLES = 14;

export function bicyclesLeft(tickets: Ticket[]): number {
  const taken = tickets.reduce((sum, t) => sum + t.bicycles, 0);
  return Math.max(0, MAX_BICYCLES - taken);
}

// A ticket scanned twice: show orange, not red. Captain Oske decides.
export function colour(seen: Set<string>, t: Ticket): "green" | "orange" {
  return seen.has(t.id) ? "orange" : "green";
}
