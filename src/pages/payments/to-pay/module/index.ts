/** The two modules of a company that has To Pay. */
import type { Surface } from '#pages/kit/surfaces';
import type { MountContext } from '#pages/navigation/modules';
import { navigate } from '#pages/navigation/routes';
import { guard } from '#pages/navigation/surfaces';
import { renderDocumentsPanel } from '#pages/shell/workspace/documents';
import { oneOf } from '#shared/values';
import { renderToPay } from '../classic';

const RECORDS_TABS = ['library', 'reconcile'] as const;

export function mountToPay(surface: Surface, { mcId, label, entityType, params, signal }: MountContext): Promise<void> {
  // TODO(budget): with the switch budget_v2, hand over to the newer screen with params.act and a way to this one, which then shows "‹ To Pay" (toPayView)
  return renderToPay(surface, {
    mcId,
    label,
    signal,
    personal: entityType === 'personal',
    bill: params.bill ?? null,
    openRecords: () => navigate({ mcId, module: 'records' }, 'event'),
  });
}

export async function mountRecords(surface: Surface, { mcId, label, params, signal }: MountContext): Promise<void> {
  // First, because a new title clears the library's count from the head.
  if (!signal.aborted) surface.setTitle('Records', null, 'invoices, receipts and documents — bills are in To Pay');
  await renderDocumentsPanel(guard(surface, signal), {
    managedClientId: mcId,
    clientLabel: label,
    tab: oneOf(params.tab, RECORDS_TABS) ?? 'library',
    only: RECORDS_TABS,
    records: true,
  });
}
