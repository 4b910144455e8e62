/** What the AI has inferred about a counterparty, as lines of its pane. */
import { BadgeCheck } from 'lucide';
import type { Counterparty, PaymentStats, ProfileEvidence, StoredProfile } from '#core/ledger/counterparties/records';
import { bridge } from '#pages/kit/bridge';
import { type Action, linkButton } from '#pages/kit/button';
import { chip } from '#pages/kit/chip';
import { type Child, type Content, el } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { row } from '#pages/kit/layout';
import { muted, toned } from '#pages/kit/text';
import { toast } from '#pages/kit/toast';
import { MAPS_URL } from '#shared/addresses';
import { joinPresent, plural } from '#shared/text';
import { type Line, totalsWords } from '../facts/lines';
import { confidencePercent, confidenceWords } from './steps';

/**
 * The lowest profile version that counts as a full reading. A profile without a version is taken
 * as 1, and so as an older, basic one.
 */
const FULL_READING = 2;

const CONFIRMED_BY = { vies: 'Confirmed by VIES', invoice: 'Confirmed by an invoice', bank: 'Confirmed by the bank' };

/**
 * A link that cannot be opened ends in a message, so callers need not handle a rejection.
 */
async function openOutside(url: string): Promise<void> {
  await bridge.openExternal(url).catch(() => toast('Could not open the link here'));
}

function extLink(url: string, text: string, title = url): HTMLElement {
  return linkButton(text, () => openOutside(url), { title });
}

/** A value with the mark of the source that confirmed it. */
export function withProvenance(value: string, source: keyof typeof CONFIRMED_BY | undefined): Child[] {
  if (!source) return [value];
  const title = CONFIRMED_BY[source];
  return [value, el('span', { class: 'cp-confirmed', title }, icon(BadgeCheck, { size: 14, label: title }))];
}

function summaryOf(profile: StoredProfile, isFull: boolean, reinfer: Action): Content {
  // Evidence labels come first. With an empty or missing evidence list the sources are named, and
  // with neither the hint says "bank data".
  const labels = profile.evidence?.length ? profile.evidence.map(({ label }) => label) : (profile.sources ?? []);
  const tag = isFull
    ? `inferred · ${confidenceWords(profile)}`
    : `Older reading · ${confidencePercent(profile)} · basic`;
  const again = isFull
    ? 'Infer this profile again with all current evidence (asks the AI once more)'
    : 'Infer again with the full inference (registry, documents, web) — asks the AI once more';
  return [
    el('p', {}, profile.description || profile.summary || profile.legalName || 'no summary'),
    row(
      { wrap: true },
      chip(tag, 'neutral', {
        title: `Inferred by ${profile.model ?? 'the AI'} from: ${labels.join(', ') || 'bank data'}`,
      }),
      linkButton('↻ Re-infer', reinfer, { title: again, busyLabel: 'Inferring…' }),
    ),
  ];
}

/**
 * Without coordinates there is only the place in words, or a muted note when that is empty too.
 * With them a map link follows, and its query uses the legal name, then the counterparty's name,
 * then the word "Counterparty".
 */
function locationOf({ geo, city, country, legalName }: StoredProfile, name: string | null): Content {
  const place = geo?.label || joinPresent([city, country], ', ');
  if (!geo) return place || muted('— not geocodable yet');
  const address = `${MAPS_URL}?ll=${geo.lat},${geo.lon}&q=${encodeURIComponent(legalName || name || 'Counterparty')}`;
  // Only the hint is rounded to five decimals; the link carries the coordinates as stored.
  const title = `${geo.lat.toFixed(5)}, ${geo.lon.toFixed(5)} — geocoded with OpenStreetMap`;
  return [place && `${place} · `, extLink(address, 'Open in Maps', title)];
}

function vatIdOf({ vatId, verified, vies }: StoredProfile): Content {
  if (!vatId) return muted('— none on a linked invoice');
  // There are three outcomes: valid, not valid, and no VIES answer at all, which adds no words and
  // so is not mistaken for a bad number.
  const verdict = vies && (vies.valid ? ' · valid in VIES' : toned('bad', ' · NOT valid in VIES'));
  return [...withProvenance(vatId, verified?.vatId), verdict];
}

/**
 * The number of companies is named only from two upwards: 1 is left out, 2 gives "2 of our
 * companies".
 */
function relationshipOf({ payments, totals, first, companies }: PaymentStats): string {
  return joinPresent([
    plural(payments, 'payment'),
    totalsWords(totals) || '—',
    first && `since ${first}`,
    companies > 1 && `${companies} of our companies`,
  ]);
}

function evidenceChip({ type, label, url }: ProfileEvidence): HTMLElement {
  if (!url) return chip(label, 'neutral', { title: type });
  // An evidence item without a label shows the host name of its address. URL.parse gives null for
  // text that is no address, and then the raw text is shown.
  return chip(label || (URL.parse(url)?.hostname ?? url), 'busy', { title: url, onClick: () => openOutside(url) });
}

/**
 * Builds the lines in the order they are shown. A missing value becomes a muted note where its
 * absence is worth telling, as with the website, and null where the line should vanish, as with
 * the group. The website is shown without its scheme and closing slash, but the link opens the
 * full address.
 */
export function profileLines({ name }: Counterparty, profile: StoredProfile, reinfer: Action): Line[] {
  // A missing kind is treated as "unknown". The type line is then a dash, and the industry is not
  // shown either.
  const { legalName, tradingName, kind = 'unknown', parentGroup, address, website, email, verified } = profile;
  const { registrationNumber, stats, evidence = [] } = profile;
  const isFull = (profile.v ?? 1) >= FULL_READING;
  // Drops a line for a basic reading. A profile of version 1 therefore has no address line at all,
  // while one of version 2 without an address says "not in the evidence". The line itself is built
  // in both cases, because it is passed in as a value.
  const ifFull = (line: Line): Line => isFull && line;
  return [
    ['Profile', summaryOf(profile, isFull, reinfer)],
    ['Legal name', legalName ? withProvenance(legalName, verified?.legalName) : muted('—')],
    tradingName && tradingName !== legalName ? ['Trading name', tradingName] : null,
    ['Type', kind === 'unknown' ? muted('—') : joinPresent([kind.replace('_', ' '), profile.industry])],
    parentGroup ? ['Group', parentGroup] : null,
    ['Suggested category', profile.defaultCategory || muted('—')],
    ifFull(['Address', address ? withProvenance(address, verified?.address) : muted('— not in the evidence')]),
    ifFull(['Location', locationOf(profile, name)]),
    ['Website', website ? extLink(website, website.replace(/^https?:\/\/|\/$/g, '')) : muted('— none found')],
    ifFull(['E-mail', email ? withProvenance(email, verified?.email) : muted('— none on a document')]),
    ['VAT id', vatIdOf(profile)],
    ifFull(registrationNumber ? ['Registration no.', registrationNumber] : null),
    ifFull(stats && ['Relationship', relationshipOf(stats)]),
    ifFull(evidence.length > 0 && ['Evidence', row({ wrap: true, gap: 1 }, evidence.map(evidenceChip))]),
  ];
}
