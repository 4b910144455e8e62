/** The two modules of a company that has To Pay. */
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import type { Surface } from '#pages/kit/surfaces';
import { renderDocumentsPanel } from '#pages/ledger/documents/panel';
import type { MountContext } from '#pages/navigation/modules';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { guard } from '#pages/navigation/surfaces';
import { oneOf } from '#shared/values';
import { renderToPay } from './classic';
import type { ToPayOptions } from './classic/screen';
import { renderToPayDecisions } from './decisions/screen';

const RECORDS_TABS = ['library', 'reconcile'] as const;

/** Where the person has the budget, its screen takes the place of the classic one, and each leads to the other. */
export async function mountToPay(surface: Surface, context: MountContext): Promise<void> {
  const { mcId, label, entityType, params, signal, origin } = context;
  const switches = await orNull(bridge.featureFlags());
  if (signal.aborted) return;
  const hasBudget = switches?.budget_v2 === true;
  const openRecords = () => navigate({ mcId, module: 'records' }, 'event');
  const open = (module: string, to: RouteParams) => navigate({ mcId, module, params: to });
  let shown = new AbortController();

  /** What the screen that was there had started ends with it. */
  function nextSignal(): AbortSignal {
    shown.abort();
    shown = new AbortController();
    return AbortSignal.any([signal, shown.signal]);
  }

  function classic(start: Pick<ToPayOptions, 'bill' | 'mode' | 'filter' | 'back'>): Promise<void> {
    const personal = entityType === 'personal';
    return renderToPay(surface, { mcId, label, signal: nextSignal(), personal, openRecords, ...start });
  }

  function decisions(bill: string | null, act: string | null, isRedrawn = false): Promise<void> {
    return renderToPayDecisions(surface, {
      ...{ mcId, signal: nextSignal(), bill, act, isRedrawn, openRecords, open },
      classic: (mode, filter) => void classic({ bill: null, mode, filter, back: () => void decisions(null, null) }),
    });
  }

  const bill = params.bill ?? null;
  await (hasBudget ? decisions(bill, params.act ?? null, origin === 'event') : classic({ bill }));
}

export async function mountRecords(surface: Surface, { mcId, label, params, signal }: MountContext): Promise<void> {
  // First, because a new title clears the library's count from the head.
  if (!signal.aborted) surface.setTitle('Records', null, 'invoices, receipts and documents — bills are in To Pay');
  await renderDocumentsPanel(guard(surface, signal), {
    managedClientId: mcId,
    clientLabel: label,
    tab: oneOf(params.tab, RECORDS_TABS) ?? 'library',
    params,
    only: RECORDS_TABS,
    records: true,
  });
}
