/*
 * Answers the page's requests for Dext imports by handing them to the import code. The direct way
 * does everything from one call, while the wizard's preview returns a token that scan, apply and
 * cancel then name. Both starting calls settle the file first, and when the person chooses none
 * they answer with a cancelled result instead of an error.
 */
import type { Operations, Sender } from '#bridge/operations';
import { host } from '#core/base/host';
import { assertRole } from '#core/identity/access';
import { idOf, text } from '#shared/values';
import { dextImportStatus } from '../downloads';
import { type DextDecision, dextApply } from './apply';
import { importDextCsv } from './direct';
import { dextScan } from './scan';
import { dextCancel, dextPreview } from './wizard';

/** The file that the page names or else the person chooses; null when they choose none. */
async function chosenExport(parent: Sender, mcId: number, filePath: unknown): Promise<string | null> {
  // Tested before the dialog opens, so that a person without the role is refused before being
  // asked for a file.
  assertRole(mcId, 'docs.add');
  if (text(filePath)) return text(filePath);
  const name = 'Dext CSV export';
  const filters = [{ name, extensions: ['csv'] }];
  const [path] = await host().dialogs.openFiles({ parent, title: 'Choose the Dext CSV export', filters });
  return path ?? null;
}

export const dextOperations = {
  dextImportStart: async (sender: Sender, id: number, filePath?: string | null) => {
    const path = await chosenExport(sender, idOf(id), filePath);
    // Null means here that the dialog gave no path.
    return path ? importDextCsv(idOf(id), path) : ({ ok: false, error: 'cancelled' } as const);
  },
  dextImportStatus: (_sender: Sender, id: number) => dextImportStatus(idOf(id)),
  dextPreview: async (sender: Sender, id: number, filePath?: string | null) => {
    const path = await chosenExport(sender, idOf(id), filePath);
    return path ? dextPreview(idOf(id), path) : ({ cancelled: true } as const);
  },
  dextScan: (_sender: Sender, token: string) => dextScan(text(token)),
  dextApply: (_sender: Sender, token: string, decisions: DextDecision[]) => dextApply(text(token), decisions),
  dextCancel: (_sender: Sender, token: string) => dextCancel(token),
} satisfies Operations;
