/** One item of the catalogue, with its par levels. */
import type { ItemView } from '#core/provisioning/stock/items';
import { bridge } from '#pages/kit/bridge';
import { chip } from '#pages/kit/chip';
import { affixed, textInput } from '#pages/kit/field';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { sinceOpened } from '#pages/kit/opened';
import { muted } from '#pages/kit/text';
import { CAT_WORDS } from '#shared/provisioning/vocabulary';
import { joinPresent } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { type ProvContext, runningYear } from '../frame/context';
import { done } from '../kit/answers';
import { p6Sheet } from '../kit/form-sheet';
import { deptWord } from '../words/tables';
import { levelOf } from './groups';
import { itemWords, typedLevel, whyNotPar } from './words';

/** When its place is counted and what its budget line is called, as far as they can be read. */
async function readAround(ctx: ProvContext, { location, budget_head }: ItemView) {
  const { mcId, st } = ctx;
  // Both reads run side by side and a failure becomes null, so the sheet still opens, only without
  // the fact that depended on it. The budget report is not asked for unless the person may see the
  // budget and the item has a budget head.
  const [counts, report] = await Promise.all([
    bridge.provCounts(mcId).catch(() => null),
    st.can.budget && budget_head ? bridge.budget2Report(mcId, runningYear(ctx)).catch(() => null) : null,
  ]);
  // A head can be matched by a reserve line too, which is passed over here.
  const line = report?.lines.find(({ head, bucket }) => head === budget_head && bucket !== 'reserve');
  return {
    schedule: counts?.places.find((place) => place.location === location?.qzid),
    line: line?.name,
  };
}

function itemChips(item: ItemView): HTMLElement | null {
  const level = levelOf(item);
  const { high_value, critical } = item;
  // Without this the sheet would get an empty row under its title.
  if (!level && !high_value && !critical) return null;
  return row(
    { wrap: true },
    level === 'bad' && chip('Below minimum', 'bad'),
    level === 'warn' && chip('Below par', 'warn'),
    high_value && chip('High value'),
    critical && chip('Critical'),
  );
}

function levelInput(label: string, milli: number | null | undefined, disabled: boolean): HTMLInputElement {
  // Levels are stored in thousandths, so 2500 shows as 2.5, and no level shows as an empty field
  // rather than 0. The step of 1 does not stop fractions: `typedLevel` looks at `badInput` alone
  // and reads 2.5 back as 2500.
  const value = milli === null || milli === undefined ? '' : String(milli / 1000);
  return textInput({ type: 'number', label, value, disabled, attributes: { min: 0, step: 1 } });
}

export async function openItemSheet(ctx: ProvContext, item: ItemView): Promise<void> {
  const { name, unit, par } = item;
  const around = await readAround(ctx, item);
  // The view may have ended while the facts were being read, and no sheet should open over what
  // came after it.
  if (ctx.s.signal.aborted) return;
  const mayChange = !ctx.readOnly && ctx.st.can.manage;
  const min = levelInput('Minimum', par?.min_milli, !mayChange);
  const max = levelInput('Maximum', par?.max_milli, !mayChange);
  const levels = () => ({ min: typedLevel(min), max: typedLevel(max) });
  // An item without a par is written as two nulls, the same form that `typedLevel` gives for empty
  // fields.
  const asOpened = { par_min_milli: par?.min_milli ?? null, par_max_milli: par?.max_milli ?? null };
  const values = sinceOpened(asOpened, () => ({ par_min_milli: typedLevel(min), par_max_milli: typedLevel(max) }));
  const inUnits = (input: HTMLInputElement) => affixed(input, { end: unit });
  const parFields = row({ class: 'p6-par' }, muted('Minimum'), inUnits(min), muted('Maximum'), inUnits(max));
  // The words for `On hand` are never empty, so that fact is always the first one, and the
  // editable par can be set right after it.
  const [onHand, ...others] = itemWords(item, around);

  // Without the right to change, the reason is fixed and the fields are disabled. Otherwise the
  // fields are read anew at each call, so the answer follows the typing.
  function why(): string | null {
    if (mayChange) return whyNotPar(levels(), par);
    return ctx.readOnly ? 'Read only here' : 'Your role does not change items';
  }

  p6Sheet({
    eyebrow: joinPresent(['Item', deptWord(item.dept), isKeyOf(item.cat, CAT_WORDS) ? CAT_WORDS[item.cat] : item.cat]),
    title: name,
    sub: itemChips(item),
    fields: [keyValues([onHand, ['Par', parFields], ...others])],
    note: 'Changing an item needs prov.manage: the captain and the heads of department.',
    primary: 'Save',
    width: 600,
    why,
    // A refusal is returned as text for the sheet to show. After a success `done` is started but
    // not awaited.
    async submit() {
      const answer = await bridge.provItemSave(ctx.mcId, item.item, values());
      if (!answer.ok) return answer.error;
      void done(ctx, `${name} · par saved`);
    },
  });
}
