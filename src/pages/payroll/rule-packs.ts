/** The Rule packs tab: what each pack computes, and who verified its rates. */
import { banner } from '#pages/kit/banner';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Content } from '#pages/kit/el';
import { fieldGrid, textInput } from '#pages/kit/field';
import { row, stack } from '#pages/kit/layout';
import { table } from '#pages/kit/table';
import { eyebrow, mono, muted, prose, toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import type { RulePackInfo } from '#shared/payroll/records';
import { plural } from '#shared/text';
import { figureFields } from './panel/figures';
import { askForFigures, group } from './panel/forms';
import { usesOfPack } from './panel/model';
import { type Panel, tabHead } from './panel/parts';

/**
 * Taken from figureFields itself so that the two sections below follow its shape. They must get
 * the same instance: yearSection puts its inputs on the card, and verificationSection reads what
 * was typed into them.
 */
type FigureFields = ReturnType<typeof figureFields>;

/**
 * The order of the tests matters: a pack that needs no verification is shown as fine before anyone
 * looks for a verifier. The date is the first ten characters of the timestamp, so
 * 2026-01-15T09:30:00Z reads 2026-01-15.
 */
function verificationChip({ requiresVerification, verified }: RulePackInfo, uses: number): HTMLElement {
  if (!requiresVerification) return chip('Verified by construction', 'ok');
  if (verified)
    return chip(`Verified by ${verified.by} · ${verified.at.slice(0, 10)}`, 'ok', {
      title: verified.note ?? undefined,
    });
  // Contracts that use the pack change only the words, not the tone: with 3 uses it says that 3
  // contracts are blocked, with none that the pack cannot run.
  return chip(uses > 0 ? `Unverified — ${plural(uses, 'contract')} blocked` : 'Unverified — cannot run', 'bad');
}

function linesTable({ title, lines }: RulePackInfo): HTMLElement {
  if (lines.length === 0) return muted('No statutory lines — gross is paid as agreed.');
  return table({
    label: `Lines of ${title}`,
    rows: lines,
    dense: true,
    columns: [
      { title: 'Line', width: 320, wrap: true, cell: ({ label }) => label },
      {
        title: 'Kind',
        width: 180,
        // Any side other than 'employee' is worded as an employer contribution, so a third side
        // would need a case of its own.
        cell: ({ side }) => (side === 'employee' ? 'employee deduction' : 'employer contribution'),
      },
      { title: 'Source', wrap: true, cell: ({ ref }) => muted(ref) },
    ],
  });
}

function parametersNote({ params }: RulePackInfo): Content {
  // Only a percent unit is printed. A default of 18 with unit '%' reads "default 18%", while any
  // other unit is left out and the bare number stands.
  const named = Object.values(params).map(
    ({ label, unit, default: usual }) => `${label} (default ${usual}${unit === '%' ? '%' : ''})`,
  );
  return named.length > 0 && muted(`Parameters: ${named.join('; ')}`);
}

/** A new year begins with the figures of the last, and no payslip of it is computed until somebody has checked them. */
function yearSection(panel: Panel, { id, year, verified }: RulePackInfo, figures: FigureFields): Content {
  if (!year) return null;
  // Contracts with figures of their own are named because the fields here show the pack's. An
  // empty ruleParams object counts as having none, and ended contracts are left out.
  const own = panel.state.contracts.filter(
    ({ rulePack, status, ruleParams }) => rulePack === id && status !== 'ended' && Object.keys(ruleParams).length > 0,
  );
  // Once the pack is verified the warning goes, but the fields stay, so figures can be corrected
  // and recorded again.
  return stack(
    { gap: 3 },
    !verified &&
      banner({
        tone: 'warn',
        title: `Payslips of ${year} wait for its figures`,
        text: 'The latest known figures are filled in. Correct what has changed, then record who verified them.',
      }),
    group(`Figures of ${year}`, fieldGrid(3, ...figures.elements)),
    own.length > 0 &&
      muted(`Figures of their own, to be checked in the contract: ${own.map((each) => each.employeeName).join(', ')}`),
  );
}

function verificationSection(
  { mcId, show, reread }: Panel,
  { id, version, verified }: RulePackInfo,
  figures: FigureFields,
): HTMLElement {
  const by = textInput({ label: 'Verified by', placeholder: 'Verified by — name / firm' });
  const note = textInput({
    label: 'Verification note',
    placeholder: 'Note — municipality, source…',
    // Enter takes the same path as the button, checks included. The button is declared below,
    // which is fine because this is read only when the key is pressed.
    onEnter: () => submit.click(),
  });
  const submit = button(verified ? 'Re-record verification' : 'Record verification', {
    kind: verified ? undefined : 'primary',
    async onClick() {
      // Figures are checked before the name, and nothing is sent until both pass. The first figure
      // that can't be read gets the attention.
      const unread = figures.unread();
      if (unread) return askForFigures(unread);
      if (!by.value.trim()) return by.focus();
      // The changed figures travel in the same call as the name, so they are recorded together
      // with who verified them. The returned packs are shown at once, and the toast waits until
      // the reread has succeeded too.
      show({
        packsOfRun: await bridge.payrollVerifyPack(mcId, id, version, by.value, note.value, figures.changed()),
      });
      // The drafts are computed anew.
      await reread();
      toast('Verification recorded — the pack can now run');
    },
  });
  const caption = eyebrow(verified ? 'Verification' : toned('accent', 'Record who verified these rates'));
  return stack({ gap: 2, class: 'pr-verification' }, caption, row({}, by, note, submit));
}

function packCard(panel: Panel, pack: RulePackInfo): HTMLElement {
  const { id, version, year, jurisdiction, title, summary, notes, requiresVerification } = pack;
  // A pack without a year gets no input fields. Its parameters are listed as a plain note at the
  // end of the card instead, so they appear in one of the two places and not in both.
  const figures = figureFields(year ? pack.params : {});
  return card(
    {
      title,
      subtitle: mono(`${id} · ${version} · ${jurisdiction}`),
      chips: verificationChip(pack, usesOfPack(panel.state, pack)),
      footer: requiresVerification && verificationSection(panel, pack, figures),
      class: 'pr-pack',
    },
    prose(summary),
    linesTable(pack),
    yearSection(panel, pack, figures),
    stack({ gap: 1 }, !year && parametersNote(pack), ...notes.map((note) => muted(note))),
  );
}

export function paintPacks(panel: Panel): Content {
  const { packs, packsOfRun } = panel.state;
  const head = tabHead(
    'A rule pack is the versioned list of statutory and contractual lines a payslip is computed from. Packs with statutory rates are templates until a named person confirms the rates — that name and date print on every payslip. The engine guarantees the arithmetic; your accountant owns the rates.',
  );
  // The packs of the run take precedence whenever they are set, even as an empty list. Only null
  // or undefined falls back to the general list.
  return [head, ...(packsOfRun ?? packs).map((pack) => packCard(panel, pack))];
}
