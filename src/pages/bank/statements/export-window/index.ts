/** The export window: turns the rows that it is handed into a file. */
import './export-window.css';
import { button, setButtonLabel } from '#pages/kit/button';
import { chip, choicePill } from '#pages/kit/chip';
import { checkbox, radioGroup } from '#pages/kit/choice';
import { type Content, el, fill } from '#pages/kit/el';
import { textInput } from '#pages/kit/field';
import { part, row, stack } from '#pages/kit/layout';
import type { Surface } from '#pages/kit/surfaces';
import { muted } from '#pages/kit/text';
import { localDay } from '#shared/days';
import { capitalize, joinPresent, plural } from '#shared/text';
import { countUndocumented } from '../reads';
import {
  EXPORT_DOCUMENTS,
  type ExportArguments,
  type ExportChoices,
  exportTitle,
  FORMATS,
  firstChoices,
  loadedNote,
  presets,
  previewLine,
  resolveRange,
} from './model';
import { saveExport } from './save';

const DEEP_FIELDS_HINT =
  'Fetch counterparty bank, SWIFT, country, address for each wire — one live bank request per transaction (you’ll confirm the count).';

/**
 * Takes only the answers that changed. They are merged into the one `choices` object that the
 * controls, the preview and the Export button all read.
 */
type Choose = (answers: Partial<ExportChoices>) => void;

/**
 * Builds each control once and afterwards only repaints. The controls report through `choose`,
 * which changes `choices` in place, so the object must not be replaced: `periodPart` and
 * `exportButton` hold the same reference.
 */
export function renderExport(surface: Surface, given: ExportArguments): void {
  const choices = firstChoices(localDay());
  const choose: Choose = (answers) => {
    Object.assign(choices, answers);
    // Within one bank, only the bank statement has a choice of format. Picking the VAT statement
    // after CSV sets the format to PDF, and going back to the bank statement leaves it at PDF.
    // With the company scope the format stays free, whatever `docType` was picked before.
    if (choices.scope === 'bank' && choices.docType !== 'bank') choices.format = 'pdf';
    paint();
  };
  const period = periodPart(given, choices, choose);
  const documents = part(
    'Document',
    radioGroup(EXPORT_DOCUMENTS, {
      label: 'Document',
      value: 'bank',
      cards: true,
      onChange: (docType) => choose({ docType }),
    }),
  );
  const formats = part(
    'Format',
    radioGroup(FORMATS, { label: 'Format', value: 'pdf', cards: true, onChange: (format) => choose({ format }) }),
  );
  const options = part(
    'Options',
    checkbox('Deep fields', { hint: DEEP_FIELDS_HINT, onChange: (deepFields) => choose({ deepFields }) }),
  );

  // Reads `documents`, `formats`, `options` and `period`, so it can run only once all four exist.
  // Hiding a part does not reset its answer: a ticked "Deep fields" stays true in `choices` while
  // out of sight, and `saveBank` therefore tests the document type again.
  function paint(): void {
    const isCompany = choices.scope === 'company';
    const isOfficial = !isCompany && choices.docType !== 'bank';
    documents.hidden = isCompany;
    formats.hidden = isOfficial;
    options.hidden = isCompany || isOfficial;
    // `choose` can change the format without a click on these radios, so their checked state is
    // set from `choices` on each paint.
    for (const input of formats.querySelectorAll('input')) input.checked = input.value === choices.format;
    period.paint();
    head(surface, given, exportTitle(choices));
  }

  fill(
    surface.root,
    stack(
      { gap: 4, class: 'export-window' },
      loadedLine(given),
      scopePart(given, choose),
      documents,
      period.element,
      formats,
      options,
    ),
  );
  fill(
    surface.footer,
    surface.kind === 'sheet' && button('Cancel', { onClick: surface.close }),
    exportButton(surface, given, choices),
  );
  // The first paint sets the title, the hidden parts and the preview, which the parts as built do
  // not have yet.
  paint();
}

/**
 * A sheet shows the full title with the client and the wallets beneath. Elsewhere the heading is
 * "Statements" and the title loses its leading verb: "Export transaction history" becomes
 * "Transaction history".
 */
function head(surface: Surface, { clientLabel, walletLabel }: ExportArguments, title: string): void {
  if (surface.kind === 'sheet') {
    surface.setTitle(title, null, `${clientLabel}  ·  ${walletLabel}`);
    return;
  }
  surface.setTitle('Statements', null, capitalize(title.replace(/^Export /, '')));
  // Relies on `walletLabel` being joined by exactly " · "; with another separator the whole label
  // would end up in one chip.
  surface.setHeader?.({ chips: walletLabel.split(' · ').map((words) => chip(words)) });
}

/**
 * Returns the line at once and puts the warning chip in front when the count arrives, so the
 * window does not wait for it. The count is asked for the bank by its id alone and does not follow
 * the chosen period or scope.
 */
function loadedLine(given: ExportArguments): HTMLElement {
  const line = row({ wrap: true }, muted(loadedNote(given)));
  void countUndocumented([given.managedClientId]).then((count) => {
    if (!count) return;
    const title = `${plural(count, 'transaction')} still undocumented — they export without document QRs. See the Documentation report.`;
    line.prepend(chip(`○ ${count} undocumented`, 'warn', { title }));
  });
  return line;
}

/**
 * With no company, or with a single bank, there is nothing to choose between, and the scope stays
 * at the 'bank' that `firstChoices` gave it.
 */
function scopePart({ company, bankName }: ExportArguments, choose: Choose): Content {
  if (!company || company.banks.length < 2) return null;
  const scopes = [
    { value: 'bank', label: joinPresent(['This bank', bankName]), hint: 'Its statement, VAT, certificate' },
    {
      value: 'company',
      label: `All banks of ${company.label}`,
      hint: `Company statement · ${company.banks.length} banks`,
    },
  ] as const;
  return part(
    'Scope',
    radioGroup(scopes, { label: 'Scope', value: 'bank', cards: true, onChange: (scope) => choose({ scope }) }),
  );
}

/**
 * Hands back its element together with a `paint` of its own, since the pills, the date fields and
 * the preview all depend on choices that `renderExport` keeps.
 */
function periodPart(given: ExportArguments, choices: ExportChoices, choose: Choose) {
  const pills = presets(localDay()).map(({ key, label }) =>
    choicePill(label, { key, pressed: false, onClick: () => choose({ preset: key }) }),
  );
  const dayField = (label: string, end: 'from' | 'to') => {
    // Reads `choices.custom` when the input happens, so changing one end keeps the latest value of
    // the other. It makes a new `custom` object instead of changing the old one, which the shallow
    // copy in `exportButton` depends on.
    const onInput = (day: string) => choose({ custom: { ...choices.custom, [end]: day } });
    return [muted(label), textInput({ type: 'date', label, value: choices.custom[end], onInput })];
  };
  const custom = row({}, dayField('From', 'from'), dayField('To', 'to'));
  const preview = el('div', { class: 'export-preview', role: 'status' });
  const paint = () => {
    for (const pill of pills) pill.ariaPressed = String(pill.dataset.key === choices.preset);
    custom.hidden = choices.preset !== 'custom';
    // The range is worked out anew for the preview and is not stored; `saveExport` resolves it
    // again from the same choices when the button is pressed.
    preview.textContent = previewLine(given, choices, resolveRange(choices, given.transactions, localDay()));
  };
  return { element: part('Period', row({ wrap: true }, pills), custom, preview), paint };
}

function exportButton(surface: Surface, given: ExportArguments, choices: ExportChoices): HTMLElement {
  const onClick = async (control: HTMLButtonElement) => {
    // A copy, so that a choice made while the bank is being asked does not change the file.
    const isSaved = await saveExport(given, { ...choices }, (words) => setButtonLabel(control, words));
    // Progress words replaced the label, so it is put back whether or not a file was saved. After
    // a refusal, a cancel or a failed export the sheet stays open with its choices as they were.
    setButtonLabel(control, 'Export');
    if (isSaved && surface.kind === 'sheet') surface.close();
  };
  return button('Export', { kind: 'primary', onClick });
}
