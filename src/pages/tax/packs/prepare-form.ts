/** The accountant's folder for one period: which jurisdictions go into it, and then what was made. */
import type { Accountant } from '#core/statements/accountant';
import type { AccountantBundle, BundleFile, SkippedItem } from '#core/statements/accountant/bundle';
import type { TaxPack, TaxPackCountry } from '#core/statements/tax-pack/records';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { checkbox } from '#pages/kit/choice';
import { type Child, fill } from '#pages/kit/el';
import { periodWords } from '#pages/kit/format';
import { part, row, spacer, stack } from '#pages/kit/layout';
import { list, listRow } from '#pages/kit/list';
import { openSheet, type SheetHandle } from '#pages/kit/sheets';
import { sheetCard } from '#pages/kit/sheets/card';
import { eyebrow, mono, muted, truncated } from '#pages/kit/text';
import { toastError } from '#pages/kit/toast';
import { joinPresent, plural } from '#shared/text';
import { BUNDLE_KIND } from '#shared/vat-words';
import type { TaxCompany } from '../company';
import { subhead } from '../parts';
import { DASH, fileNameOf } from '../words';
import { requestOf } from './country-card';
import { flagMark } from './flag';
import { gapCount, recipientNote } from './model';

/**
 * Makes one line of the choice and returns the checkbox's input beside the country code, so that
 * prepare can later read which are ticked.
 */
function jurisdiction(entry: TaxPackCountry) {
  const { country, countryName, isHome, register } = entry;
  const gaps = gapCount(entry);
  // Ticked from the start for home and for a country with at least one invoice. One with only
  // transactions or payslips starts unticked.
  const tick = checkbox(row({}, flagMark(country), countryName), { checked: isHome || register.length > 0 });
  const counts = joinPresent([plural(register.length, 'invoice'), gaps > 0 && `${plural(gaps, 'gap')} marked`]);
  return {
    country,
    input: tick.input,
    element: row({}, tick, isHome && chip('home', 'accent'), spacer(), muted(counts)),
  };
}

/**
 * Shared by made and skipped documents. The country is optional, since some documents belong to no
 * single jurisdiction.
 */
function kindWords({ kind, country }: BundleFile | SkippedItem): Child[] {
  return [BUNDLE_KIND[kind], country && muted(` ${country}`)];
}

/**
 * One document that was made. The chips tell two separate things: whether it carries a signature,
 * and whether something kept it from being certified, with that reason as the chip's title.
 */
function fileRow(file: BundleFile): HTMLElement {
  const { country, path, ref, signed, notCertified, note } = file;
  return listRow({
    start: flagMark(country),
    title: kindWords(file),
    subtitle: joinPresent([fileNameOf(path), note]),
    wrap: Boolean(note),
    end: [
      mono(muted(ref)),
      signed
        ? chip('Signed', 'ok')
        : chip('Unsigned', 'warn', { title: 'No signing key on this device — the PDF carries no signature' }),
      notCertified ? chip('Not certified', 'warn', { title: notCertified }) : null,
    ],
  });
}

/**
 * The reason is a whole sentence from the bundle, so the row may wrap. Without a country, a dash
 * takes the flag's place.
 */
function skippedRow(item: SkippedItem): HTMLElement {
  const start = item.country ? flagMark(item.country) : muted(DASH);
  return listRow({ start, title: kindWords(item), subtitle: item.reason, wrap: true });
}

/**
 * What replaces the form once the folder is made. Skipped documents get a list of their own with
 * reasons, and the closing note depends on whether a covering email was drafted.
 */
function resultBlocks({ folder, files, skipped, mailto }: AccountantBundle): Child[] {
  return [
    stack({ gap: 0 }, subhead(plural(files.length, 'document')), muted(truncated(folder)), list(files.map(fileRow))),
    skipped.length > 0 && stack({ gap: 0 }, subhead('Not produced'), list(skipped.map(skippedRow))),
    muted(
      mailto
        ? 'The covering email lists every document with its reference and how to verify it — attach the files from the folder before sending.'
        : 'Add an accountant with an email address to draft the covering message.',
    ),
  ];
}

/**
 * The sheet passes through two states. First it offers the choice of jurisdictions; after prepare
 * succeeds, showResult refills the same body and footer with what was made. The handle is returned
 * so that the caller can tie the sheet's life to its own.
 */
export function openPrepareForm(company: TaxCompany, pack: TaxPack, accountant: Accountant | null): SheetHandle {
  // Made once, and the ticks live in these inputs; nothing else keeps the choice.
  const choices = pack.countries.map(jurisdiction);
  const body = stack(
    { gap: 4 },
    stack({ gap: 1 }, eyebrow('Period'), `${pack.rangeLabel} · ${periodWords(pack.from, pack.to)}`),
    part(
      'Jurisdictions',
      choices.map(({ element }) => element),
    ),
    muted(
      'Each ticked jurisdiction gets its signed tax pack; the VAT statement and the home return worksheet are added once. Everything lands in one dated folder, which opens when done.',
    ),
    muted(recipientNote(accountant)),
  );
  // Wrapped in a function because sheet is declared further down: reading sheet.close here
  // directly would throw, while at the click it exists.
  const close = () => sheet.close();
  const cancel = button('Cancel', { onClick: close });
  // Kept in a variable because showResult puts other buttons into this same row.
  const footer = row(
    { justify: 'end', class: 'k-spacer' },
    cancel,
    button('Prepare documents', { kind: 'primary', busyLabel: 'Rendering…', onClick: prepare }),
  );
  const note = `${company.clientLabel} — the documents an accounting firm needs for the period, signed and QR-verifiable.`;
  const sheet = openSheet({
    card: sheetCard({ title: 'Prepare for accountant', note, body, footer, width: 680 }),
  });

  // The sheet and Cancel go together, so that the form cannot be cancelled halfway through the
  // rendering.
  function setBusy(busy: boolean): void {
    sheet.setBusy(busy);
    cancel.disabled = busy;
  }

  // Reads the ticks, asks for the bundle and shows it. There is no catch: a failure passes on to
  // the button that called this, and the form stays with its ticks for another try.
  async function prepare(): Promise<void> {
    const countries = choices.filter(({ input }) => input.checked).map(({ country }) => country);
    // Checked before the sheet turns busy, so this early return has nothing to undo.
    if (countries.length === 0) return toastError('Tick at least one jurisdiction');
    setBusy(true);
    try {
      // The countries stand after the spread, so the ticked ones win over a field of the same name
      // in the request.
      showResult(await bridge.taxesPrepareBundle(company.managedClientId, { ...requestOf(company, pack), countries }));
    } finally {
      // Runs after success and failure alike; without it a failed rendering would leave the sheet
      // busy and Cancel off.
      setBusy(false);
    }
  }

  // The choices are gone after this, so preparing again means opening the form anew.
  function showResult(bundle: AccountantBundle): void {
    const { files, skipped, mailto } = bundle;
    const done = button('Done', { onClick: close });
    fill(body, resultBlocks(bundle));
    // The skipped count and the email button appear only when there is something to skip or to
    // send.
    fill(
      footer,
      muted(joinPresent([`${files.length} prepared`, skipped.length > 0 && `${skipped.length} skipped`])),
      spacer(),
      done,
      mailto && button('Compose email', { kind: 'primary', onClick: () => window.open(mailto) }),
    );
    // The button that was pressed has just left the footer, so keyboard focus would otherwise be
    // lost.
    done.focus();
  }

  return sheet;
}
