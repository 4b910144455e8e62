/** Adds a line under a head of the chart that the draft does not have yet. */
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { radioGroup } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { amountInput, field, markInvalid, textInput } from '#pages/kit/field';
import { part } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { HEADS, type Head } from '#shared/budget/heads';
import { capitalize, plural, pluralWord } from '#shared/text';
import type { YearContext } from '../frame/context';
import { openAside, pills } from '../frame/side-panel';
import { saved } from '../lines/saving';
import { note } from '../parts/text';
import { screenMoney2 } from '../words/money';
import { showLinePanel } from './line-panel';
import { sheetButtons } from './parts';
import { typedMoney } from './typed';
import { draftLines, nowWords, sheetTitle } from './words';

/**
 * A head whose bucket is one of the two that a new line can be saved in. `headChoice` builds
 * these, so `add` can send the bucket on without another check.
 */
type FreeHead = Head & { bucket: 'planned' | 'operational' };

const METHODS = [
  ['last_year', 'Last year'],
  ['driver', 'Driver'],
  ['contract', 'Contract'],
  ['share', '% of lines'],
] as const;

export function addLineSheet(ctx: YearContext): void {
  openAside(ctx, {
    kind: 'sheet',
    title: sheetTitle(ctx, nowWords(ctx, true)),
    build: (body, close) => fill(body, lineForm(ctx, close)),
  });
}

function lineForm(ctx: YearContext, close: () => void): Content {
  const { mcId, fy, report, detail } = ctx;
  const ccy = ctx.ccy();
  // Heads that have a line already. Lines without a head are dropped, so they neither hide a
  // choice nor count in the sentence below.
  const present = new Set(report.lines.flatMap(({ head }) => head ?? []));
  // Shared by `choose` and `add`, together with the flag below. Both live as long as this form, so
  // a newly built sheet starts with nothing chosen.
  let chosen: FreeHead | null = null;
  let isAmountTyped = false;

  const name = textInput();
  const amount = amountInput({
    onInput(text) {
      // Emptying the field, or leaving only spaces, counts as not typed, so the next head chosen
      // fills it in again.
      isAmountTyped = text.trim() !== '';
    },
  });
  const hint = muted('Choose a head first');
  // `add` can be named before its definition because function declarations are hoisted. The button
  // stays disabled until `choose` has run.
  const addButton = button('Add', { kind: 'primary', disabled: true, onClick: add });

  function choose(head: FreeHead): void {
    chosen = head;
    name.value = head.name;
    // Last year's amount is offered in whole units: 1,234,567 becomes "12346". A missing or zero
    // amount clears the field, so the figure of a head chosen earlier does not stay behind. The
    // name, unlike the amount, is replaced at every choice.
    const lastYear = detail?.previous?.projected[head.head];
    if (!isAmountTyped) amount.value = lastYear ? String(Math.round(lastYear / 100)) : '';
    addButton.disabled = false;
    hint.remove();
  }

  async function add(): Promise<void> {
    if (!chosen) return;
    // An empty amount is read as 0, so a line can be added before its amount is known. Null means
    // that the text could not be taken as an amount, and the throw below stops before anything is
    // saved.
    const annual_minor = typedMoney(amount.value.trim() || '0', ccy);
    if (annual_minor === null) {
      markInvalid(amount, () => {});
      throw new Error('An amount of zero or more');
    }
    const line = { head: chosen.head, name: name.value.trim() || chosen.name, bucket: chosen.bucket, annual_minor };
    // The method is sent as `annual_spread` whatever the pills show; they have no part in what is
    // saved.
    const added = await saved(bridge.b0250AddLine(mcId, fy, { ...line, method: 'annual_spread' }));
    // Without a saved line the sheet stays open and keeps what was typed.
    if (!added) return;
    close();
    // The order matters: the new line is marked as the open one, then the reload is awaited so
    // that the context has it, and only then is its panel shown.
    ctx.openLine = added.qzid;
    toast(`${line.head} ${line.name} added to the draft`);
    await ctx.reload();
    showLinePanel(ctx);
  }

  const stays = `${screenMoney2(report.totals.budget_minor, ccy)} with ${plural(draftLines(report).length, 'line')}`;
  return [
    el('h3', {}, 'Add a line'),
    note(
      `A new line comes from a head of the chart. The ${plural(present.size, 'head')} already in Budget ${fy} ${pluralWord(present.size, 'is', 'are')} not offered.`,
    ),
    headChoice(fy, present, choose),
    field('Name', name, { hint: 'Filled in from the head; you can change it' }),
    methodChoice(),
    field('Amount', amount, { hint: 'Worked out by the method; a typed amount is kept' }),
    note(`Nothing is added until you press Add. The draft stays ${stays}.`),
    sheetButtons(close, hint, addButton),
  ];
}

function headChoice(fy: number, present: ReadonlySet<string>, onChoose: (head: FreeHead) => void): HTMLElement {
  const label = `Head · not in Budget ${fy} yet`;
  // Goes bucket by bucket, so the heads of one bucket stand together. The headings further down
  // rely on this.
  const free = (['planned', 'operational'] as const).flatMap((bucket) =>
    HEADS.filter((each) => each.bucket === bucket && !present.has(each.head)).map(
      (each): FreeHead => ({ ...each, bucket }),
    ),
  );
  const choices = free.map(({ head, name, bucket }) => ({
    value: head,
    label: `${head} ${name}`,
    hint: `${capitalize(bucket)} · no line in Budget ${fy} yet`,
  }));
  const group = radioGroup(choices, {
    label,
    onChange(code) {
      const head = free.find((each) => each.head === code);
      if (head) onChoose(head);
    },
  });
  // Copied into an array first, because `children` is live. Once a heading is inserted before the
  // first radio, `children[1]` would be that radio and no longer the second.
  const radios = [...group.children];
  for (const [index, { bucket }] of free.entries()) {
    // A heading goes where the bucket changes. For the first radio `free[-1]` is undefined, so it
    // gets one too.
    if (bucket !== free[index - 1]?.bucket) radios[index]?.before(muted(capitalize(bucket)));
  }
  return part(label, group);
}

function methodChoice(): HTMLElement {
  // Only "Last year" can be used here; the last argument marks the other methods, which end up
  // disabled and get a title that says where to set them.
  const methods = pills(
    METHODS,
    'last_year',
    () => {},
    (method) => method !== 'last_year',
  );
  methods.ariaLabel = 'Method';
  for (const later of methods.querySelectorAll<HTMLElement>(':disabled'))
    later.title = 'Set in the line once it is added';
  return part(
    'Method',
    methods,
    note('How the line gets its amount: last year’s spending, its use × a rate, a contract, or a share of other lines'),
  );
}
