/*
 * Draws the card of one country in a tax pack: a heading with a PDF button, two rows of figures,
 * the data gaps and, where there is a VAT return, a worksheet note as the footer. The figures come
 * from the model, and the gaps block works on the filters that the caller passes in. The button
 * exports this country alone through the bridge and tells the outcome in a toast.
 */
import type { TaxPack, TaxPackCountry } from '#core/statements/tax-pack/records';
import type { VatReturnWorksheet } from '#core/statements/vat-return';
import { orRefusal } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { button } from '#pages/kit/button';
import { card, figure } from '#pages/kit/card';
import { type Child, classes, el, flag } from '#pages/kit/el';
import { headingRow, row } from '#pages/kit/layout';
import { muted } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { FILED } from '#shared/vat-words';
import { tellUnlessCancelled } from '../calls';
import type { TaxCompany } from '../company';
import { fileNameOf } from '../words';
import { flagMark } from './flag';
import { type GapFilters, gapsBlock } from './gaps';
import { leadStats, type Stat, secondStats } from './model';
import { packAmount } from './words';

/** What every document of a tax pack is made from. */
export function requestOf({ clientLabel, accountHolder }: TaxCompany, { from, to, rangeLabel }: TaxPack) {
  // The lists stay empty here; in `savePack` the country's data travels in `taxPack` instead.
  return { from, to, rangeLabel, clientLabel, accountHolder, transactions: [], accounts: [] };
}

async function savePack(company: TaxCompany, pack: TaxPack, entry: TaxPackCountry): Promise<void> {
  // These belong to the whole pack, so they are added to the single country's entry below. They
  // come after the spread, so the pack's values win over fields of the same name.
  const { from, to, kbVersion, kbAsOf } = pack;
  const answer = await orRefusal(
    bridge.exportHistory({
      ...requestOf(company, pack),
      managedClientId: company.managedClientId,
      format: 'pdf',
      docType: 'tax_pack',
      taxPack: { ...entry, from, to, kbVersion, kbAsOf },
    }),
  );
  // A cancelled export ends here without a word; other errors are shown.
  if (!answer.ok) return tellUnlessCancelled('Tax pack failed', answer.error);
  // `notCertified` is itself a text, added as a second sentence; the file has been saved all the
  // same.
  toast(`Tax pack saved — ${fileNameOf(answer.savedTo)}${answer.notCertified ? `. ${answer.notCertified}` : ''}`);
}

function statFigure({ name, values }: Stat): HTMLElement {
  // A figure may hold several values, and each gets its own span so that tone and hint stay with
  // the one they describe.
  const lines = values.map(({ text, tone, hint }) =>
    el('span', { class: classes(tone && 'k-toned'), 'data-tone': tone, title: hint }, text),
  );
  return figure({ label: name, value: lines });
}

function statsRow(stats: Stat[], { lead }: { lead?: boolean } = {}): Child {
  // Without stats this gives `false` instead of an empty box.
  return stats.length > 0 && el('div', { class: 'tax-stats', 'data-lead': flag(lead) }, stats.map(statFigure));
}

function worksheetNote(worksheet: VatReturnWorksheet): HTMLElement {
  const { authority, currency, outputVat, selfAssessed, deductibleVat, netDue, otherFiling } = worksheet;
  // The names on the left follow the order of the array, so the two have to be changed together.
  const [output, deductible, net] = [outputVat, deductibleVat, netDue].map((amount) => packAmount(amount, currency));
  // With 0 self-assessed, the sentence goes straight from output to deductible.
  const owed = selfAssessed === 0 ? '' : ` with ${packAmount(selfAssessed, currency)} self-assessed`;
  const filed = otherFiling ? ` It is ${FILED[otherFiling]}, and not for this period.` : '';
  return muted(
    `Return worksheet · ${authority} — output ${output}${owed}, deductible ${deductible}, net ${net}.${filed}`,
  );
}

export function countryCard(
  company: TaxCompany,
  pack: TaxPack,
  entry: TaxPackCountry,
  filters: GapFilters,
): HTMLElement {
  // `isHome` is asked before `euMember` below, so a home country within the EU reads "Home
  // jurisdiction".
  const { country, countryName, isHome, euMember, vatReturn } = entry;
  const head = headingRow('h3', {
    title: countryName,
    chips: muted(country),
    subtitle: isHome ? 'Home jurisdiction' : euMember ? 'EU member state' : 'Non-EU',
    actions: button('Tax pack PDF', {
      busyLabel: 'Rendering…',
      onClick: () => savePack(company, pack, entry),
    }),
  });
  return card(
    { footer: vatReturn && worksheetNote(vatReturn) },
    row({ gap: 3, class: 'tax-country-head' }, flagMark(country), head),
    statsRow(leadStats(entry), { lead: true }),
    statsRow(secondStats(entry)),
    gapsBlock(entry, filters),
  );
}
