/** What the screens say of one order: what it is for, who pays, how it goes and how it comes. */
import type { OrderDetail } from '#core/provisioning/orders/reads';
import type { ProvState } from '#core/provisioning/state';
import type { Tone } from '#pages/kit/tone';
import { checkWords } from '#shared/budget/words/fill';
import { sumBy } from '#shared/collections';
import { bareUid } from '#shared/provisioning/ids';
import { authorOf } from '#shared/provisioning/order/access';
import type { Delivery, OrderBody, SupplierBody } from '#shared/provisioning/records';
import { joinPresent, plural } from '#shared/text';
import { isKeyOf, oneOf } from '#shared/values';
import { dayLong } from '#shared/written-days';
import type { TimeZone } from '#shared/zones';
import { deptWord, LANGUAGE_WORDS, PAY, VIA } from './tables';
import { localParts } from './time';

const TYPE_WORDS = {
  provisioner: 'provisioner',
  chandler: 'chandler',
  oem: 'OEM',
  parts_house: 'parts house',
  service: 'service contractor',
  forwarder: 'forwarder',
  agent: 'agent',
  bonded: 'bonded warehouse',
};

/** The tone in which a state is drawn. An order that waits for somebody is always a warning. */
export function tone0250(state: string, tone: string | null): Tone {
  if (state === 'submitted' && tone === 'rose') return 'warn';
  return oneOf(tone, ['ok', 'warn', 'bad']) ?? 'neutral';
}

export function headChips({ answer }: Pick<OrderDetail, 'answer'>, statusText: string): string[] {
  const { dept, for: purpose, funding } = answer.order;
  return [statusText, deptWord(dept), purpose?.label ?? '', funding === 'apa' ? 'Paid from the APA' : ''].filter(
    Boolean,
  );
}

/** "Mon 19 Oct 08:00–10:00", or without the day. Empty while no time is set. */
export function deliveryWindow(deliver: Delivery | null | undefined, zone?: TimeZone, withDay = true): string {
  if (!deliver?.from) return '';
  const start = `${withDay ? `${dayLong(deliver.from, zone)} ` : ''}${localParts(deliver.from, zone).time}`;
  return deliver.to ? `${start}–${localParts(deliver.to, zone).time}` : start;
}

export function deliveryWords(deliver: Delivery | null | undefined, zone?: TimeZone): string | null {
  if (!deliver?.from) return null;
  const isByTender = deliver.place === 'tender';
  const where = deliver.berth || (isByTender ? null : deliver.place?.replaceAll('_', ' '));
  return joinPresent([deliveryWindow(deliver, zone), isByTender && 'by tender', where]);
}

/** "2 lines, 18 bottles" */
export function linesCount({ lines }: Pick<OrderBody, 'lines'>): string {
  const bottles = lines.every(({ unit }) => unit === 'btl') ? sumBy(lines, ({ qty_milli }) => qty_milli) / 1000 : 0;
  return joinPresent([plural(lines.length, 'line'), bottles !== 0 && plural(bottles, 'bottle')], ', ');
}

/** What the bill of a delivery should come to, or the rest after a deposit, without the full stop. */
export function expectedBillWords(
  supplier: string,
  amount: string,
  isPriceOpen: boolean,
  isBilledInPart: boolean,
): string {
  const bill = isBilledInPart ? `What ${supplier} still bills` : `The bill from ${supplier}`;
  return isPriceOpen
    ? `${bill} may differ from ${amount}, as a price is still to confirm`
    : `${bill} should be ${amount}`;
}

/** Up to how much the head of a department approves alone. */
export function ownLimit(
  dept: string,
  rules: { hod_minor?: number | null; hod_dept_minor?: Readonly<Record<string, number>> | null } | null | undefined,
): number | null {
  return rules?.hod_dept_minor?.[dept] ?? rules?.hod_minor ?? null;
}

/** What an order is for, without the day that its label may end with. */
export function jobOf(label: string): string {
  return label.replace(/ due \d+ \p{L}+$/iu, '');
}

export function forWords({ kind, for: purpose }: Pick<OrderBody, 'kind' | 'for'>): string {
  if (kind !== 'parts' || !purpose?.due_on) return purpose?.label || '—';
  return `The yacht › Maintenance · ${jobOf(purpose.label || 'a job')} · due ${dayLong(purpose.due_on)}`;
}

/** The budget line that the order counts against: "O03 · Provisions". */
export function lineWords({ line, answer: { check } }: Pick<OrderDetail, 'line' | 'answer'>): string | null {
  const checked = check?.kind === 'line' ? check : null;
  const name = line?.name || checked?.line_name;
  return name ? joinPresent([line?.head || checked?.head, name]) : null;
}

export function overWords(
  check: { pct_after?: number | null; over_by_minor?: number | null },
  lineName: string,
  currency: string,
): string {
  const { pct_after, over_by_minor } = check;
  return checkWords(
    { level: 'over', pct_after: pct_after ?? 0, over_by_minor: over_by_minor ?? 0 },
    lineName,
    currency,
    'order',
  );
}

/** Who may choose a quote. Where no author is known, whoever chooses counts as the author. */
export function chooseDoor(order: OrderBody, me: string | null, can: ProvState['can']) {
  const by = authorOf(order);
  const author = by === null || by === bareUid(me);
  return { may: author || can.manage || can.maint, author };
}

/** What kind of supplier it is: "parts house". */
export function typeWords(type: string): string {
  return isKeyOf(type, TYPE_WORDS) ? TYPE_WORDS[type] : type.replaceAll('_', ' ');
}

export function languageWord(language: string): string {
  return isKeyOf(language, LANGUAGE_WORDS) ? LANGUAGE_WORDS[language] : language;
}

/** "provisioner · France · French" */
export function kindWords({ types, country, language }: Pick<SupplierBody, 'types' | 'country' | 'language'>): string {
  return joinPresent([...(types ?? []).map(typeWords), country, language && languageWord(language)]);
}

function payWord(payBy: string): string {
  return isKeyOf(payBy, PAY) ? PAY[payBy] : payBy;
}

export function paidByWords({ funding, pay_by }: Pick<OrderBody, 'funding' | 'pay_by'>): string {
  if (funding === 'apa') return joinPresent(['the APA', pay_by && payWord(pay_by)]);
  return `${payWord(pay_by || 'on_account')} · owner`;
}

export function viaWords(via: readonly string[]): string {
  if (via.includes('email') && via.includes('pdf')) return 'e-mail with the PDF';
  return via.map((way) => (isKeyOf(way, VIA) ? VIA[way] : way)).join(' and ') || VIA.email;
}

/** Of an advance that came in other money than the budget's, in which an order is held against it. */
export function atRatesWords(paidIn: string, currency: string): string | null {
  if (paidIn === currency) return null;
  return `The charterer paid in ${paidIn}: what is left is in ${currency}, at each day’s rate.`;
}
