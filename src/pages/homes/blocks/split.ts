/** Which company holds how much of a currency. */
import { fixedSlots, type Slot, slotColor } from '#pages/charts/slots';
import { shortMoney, wholeMoney } from '#pages/charts/words';
import { el } from '#pages/kit/el';
import { sumBy, unique } from '#shared/collections';
import { joinPresent } from '#shared/text';

/**
 * The order decides who gets which slot, so it goes by name and not by amount.
 */
const byName = (a: string, b: string) => a.localeCompare(b);

export interface Share {
  name: string;
  amount: number;
}

export interface SplitPart extends Share {
  slot: Slot;
}

/** The colours go by name, so that a company keeps its own whatever it holds. Those that hold nothing come last. */
export function companySlots(holding: readonly string[], others: readonly string[] = []): Map<string, Slot> {
  // Each list is sorted by itself before they are joined, so a company that holds nothing can't
  // push a holding one further back. Sorting copies leaves the callers' lists as they were.
  return fixedSlots(unique([...holding.toSorted(byName), ...others.toSorted(byName)]));
}

/** Six companies by name; the others are one part. */
export function splitParts(split: readonly Share[]): SplitPart[] {
  const slots = companySlots(split.map(({ name }) => name));
  const parts = split.map((share): SplitPart => ({ ...share, slot: slots.get(share.name) ?? 'other' }));
  const others = parts.filter(({ slot }) => slot === 'other');
  const named = parts.filter(({ slot }) => slot !== 'other');
  // A single company without a colour of its own keeps its name; merging starts at two. Others of
  // 10 and 15 become one part of 25, called "Other · 2 companies".
  if (others.length < 2) return [...named, ...others];
  return [
    ...named,
    { name: `Other · ${others.length} companies`, amount: sumBy(others, ({ amount }) => amount), slot: 'other' },
  ];
}

export function splitBox(split: readonly Share[], main: string): HTMLElement {
  const parts = splitParts(split);
  // A negative amount gets no width, though the words still tell it. Amounts of 300, 100 and -50
  // total 400 here, and are drawn as 75.00%, 25.00% and 0.00%.
  const shareOf = ({ amount }: Share) => Math.max(0, amount);
  // With nothing above zero the divisor is 1, so the widths are 0.00% and not NaN.
  const total = sumBy(parts, shareOf) || 1;
  const spoken = parts.map(({ name, amount }) => `${name} ${wholeMoney(amount, main)}`).join(', ');
  const segments = parts.map((part) =>
    el('span', {
      title: joinPresent([part.name, wholeMoney(part.amount, main)]),
      style: `--share: ${((shareOf(part) / total) * 100).toFixed(2)}%; --slot: ${slotColor(part.slot)}`,
    }),
  );
  const keys = parts.map(({ name, amount, slot }) =>
    el('span', { style: `--slot: ${slotColor(slot)}` }, el('i'), joinPresent([name, shortMoney(amount, main)])),
  );
  return el(
    'div',
    { class: 'hb-part' },
    el('div', { class: 'hb-caption' }, `WHERE THE ${main === 'EUR' ? 'EUROS' : main} ARE`),
    el('div', { class: 'hb-split', role: 'img', 'aria-label': `${main} by company: ${spoken}` }, segments),
    el('div', { class: 'hb-keys' }, keys),
  );
}
