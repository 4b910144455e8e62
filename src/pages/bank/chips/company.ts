import { bridge } from '#pages/kit/bridge';
import type { RosterEntry } from '#shared/managed-client';

export async function rosterRow(mcId: number): Promise<RosterEntry | null> {
  return (await bridge.listManagedClients()).find(({ id }) => id === mcId) ?? null;
}

/** The company that a bank belongs to: its primary bank, its name, and whether it has more banks than one. */
export async function companyFor(mcId: number): Promise<{ id: number; label: string; several: boolean }> {
  const ids = await bridge.companyScope(mcId).catch(() => [mcId]);
  const id = ids[0] ?? mcId;
  const [label = ''] = (await rosterRow(id))?.label.split(' · ') ?? [];
  return { id, label, several: ids.length > 1 };
}
