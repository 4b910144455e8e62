/** What the screens of an advance need from wherever they stand, and what is said when one cannot be shown. */

import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import type { Surface } from '#pages/kit/surfaces';
import { navigate, type RouteParams } from '#pages/navigation/routes';
import { SERVICE_NAME } from '#shared/addresses';
import { nowIso } from '#shared/clock';
import { localZone } from '#shared/zones';
import type { ProvContext } from '../../frame/context';
import type { ApaFacts } from '../words';

/**
 * Holds what the screens of an advance share, whether they stand in provisioning's frame or in a
 * sheet. factsOf turns a context into the plain facts a screen is drawn from, including why a step
 * is closed to this person. The open functions lead to other modules, and apaRefusal with errorBox
 * words a failed read. Whether `go` is present tells the frame from a sheet.
 */
type InTheFrame = Pick<ProvContext, 'home' | 'view' | 'openPeriod' | 'go' | 'head'>;

/** Provisioning's own context or, in a sheet over another screen, one without the frame's members. */
export type ApaContext = Pick<ProvContext, 'mcId' | 'st' | 'readOnly'> & {
  label?: string;
  s: Pick<Surface, 'signal'>;
  reload(): unknown;
  /** Leaves the sheet that shows the advance. */
  leave?(): void;
} & Partial<InTheFrame>;

/**
 * Null means the step may be taken. The role is tested first, so a person without the right reads
 * that reason even in a read-only view.
 */
function notYours({ st, readOnly, go }: ApaContext): string | null {
  if (!st.can.apa || st.godmode) return 'The captain’s or manager’s step';
  if (!readOnly) return null;
  return go ? 'This view only shows it' : 'Taken in Trips & APA';
}

/**
 * An empty label or time zone falls back as a missing one does. Invoicing is narrower than the
 * other steps: a captain passes notYours and is still stopped by notInvoicing.
 */
export function factsOf(context: ApaContext, readAt: string, offline: boolean): ApaFacts {
  const { label, st } = context;
  return {
    company: label || 'This yacht',
    tz: st.time_zone || localZone(),
    today: st.today,
    now: nowIso(),
    readAt,
    offline,
    notYours: notYours(context),
    notInvoicing: notYours(context) ?? (st.role === 'captain' ? 'The manager’s step' : null),
  };
}

/** Opens another module on the company. */
export function openModule({ mcId, leave }: ApaContext, module: string, params: RouteParams): void {
  // The sheet closes before the window moves on, so it doesn't stay open over the next module.
  leave?.();
  navigate({ mcId, module, params });
}

export function openTrips(context: ApaContext): void {
  if (context.go) context.go('trips');
  else openModule(context, 'provisioning', { view: 'trips' });
}

export function openCosts(context: ApaContext, charter: string, fy: string | undefined): void {
  openModule(context, 'budget', { view: 'charters', fy, charter, costs: '1' });
}

type Refusal = { error?: string; code?: number | null; offline?: boolean } | null;

const NO_APA = `${SERVICE_NAME} has no APA for this charter: it starts when the funds arrive in the APA account or the APA cash box.`;
/**
 * A code listed here wins over any error text that came with it.
 */
const SENTENCES: Partial<Record<number, string>> = {
  2878: NO_APA,
  2900: NO_APA,
  2870: 'Budget v2 is not switched on for this company yet, so its charters have no APA here.',
  2890: 'Provisioning is not switched on for this company yet.',
  2902: 'The APA’s state does not allow this step now.',
};

/** Why an advance cannot be shown. */
export function apaRefusal(refusal: Refusal): string {
  if (!refusal || refusal.offline) {
    return `${SERVICE_NAME} cannot be reached, and this Mac has not read this APA before. It shows once this Mac reaches it.`;
  }
  const { code, error } = refusal;
  // There is no entry for 0, so a refusal without a code falls through to its own text.
  const known = SENTENCES[code ?? 0];
  if (known) return known;
  // Text ending like "refused it (123)." tells a reader nothing more than a number, so the general
  // sentence replaces it.
  return error && !/refused it \(\d+\)\.?$/.test(error) ? error : `${SERVICE_NAME} could not show this APA just now.`;
}

export function errorBox({ reload }: ApaContext, refusal: Refusal): HTMLElement {
  const box = card(
    { title: 'The APA could not be shown', footer: button('Retry', { onClick: reload }) },
    apaRefusal(refusal),
  );
  // The alert role lets screen readers announce the box when it appears.
  box.role = 'alert';
  return box;
}
