/** The official papers of the demo's companies and yachts, as a careful reader would transcribe them. */
import { markInside, markOf } from './marks';
import { BUYERS, REGISTRATION_NUMBERS } from './parties';

/**
 * Makes the records of sample papers from tables of companies and yachts, and turns them into file
 * marks and back. Company papers read the tables directly; yacht papers go through yachtPaper,
 * which lays the paper's own fields and then the caller's changes over common defaults. Since they
 * draw on the same tables, the papers of one yacht agree with each other unless a caller changes a
 * fact.
 */
const MARK = 'sample-paper:';
const MALTA_REGISTER = 'Malta Business Registry';
const FLAG_AUTHORITY = 'Registrar of Ships, Malta';

type Company = keyof typeof BUYERS;
type Yacht = keyof typeof YACHTS;
/**
 * A null blanks out a fact: the page gets no row for it, while the mark still carries the null.
 */
type VesselFacts = Record<string, string | null>;

export interface SamplePaper {
  docType: string;
  title: string;
  issuer: string;
  country: string;
  documentNumber: string;
  issueDate: string | null;
  expiryDate?: string | null;
  legalName?: string;
  registrationNumber?: string;
  vatNumber?: string;
  incorporationDate?: string;
  registeredAddress?: string;
  vessel?: VesselFacts;
}

/** What each company's register holds besides its name, number and address. */
export const REGISTERED = {
  aurelia: { registry: MALTA_REGISTER, incorporated: '2019-04-12' },
  boreas: { registry: MALTA_REGISTER, incorporated: '2020-08-03' },
  holding: { registry: MALTA_REGISTER, incorporated: '2016-11-21' },
  management: { registry: 'Registre national des entreprises', incorporated: '2013-07-08' },
} satisfies Record<Company, unknown>;

/** Made up. The IMO numbers have correct check digits. */
export const YACHTS = {
  aurelia: {
    name: 'M/Y Aurelia',
    imo: '9987421',
    officialNumber: '19427',
    mmsi: '256987421',
    callSign: '9HB7421',
    lengthOverall: '42.50 m',
    beam: '8.40 m',
    draft: '2.45 m',
    grossTonnage: '398',
    netTonnage: '119',
    yearBuilt: '2019',
    builder: 'Cantieri del Serchio',
    buildPlace: 'Viareggio, Italy',
    hullNumber: 'CS 142',
    guests: '10',
    crew: '8',
    cabins: '5',
    use: 'commercial',
  },
  boreas: {
    name: 'M/Y Boreas',
    imo: '9986324',
    officialNumber: '20863',
    mmsi: '256986324',
    callSign: '9HB6324',
    lengthOverall: '28.60 m',
    beam: '6.70 m',
    draft: '1.90 m',
    grossTonnage: '142',
    netTonnage: '42',
    yearBuilt: '2016',
    builder: 'Astilleros Cala Blava',
    buildPlace: 'Palma, Spain',
    hullNumber: 'CB 57',
    guests: '8',
    crew: '4',
    cabins: '4',
    use: 'private',
  },
};

/**
 * The document number is the day of incorporation without its hyphens: 2019-04-12 gives
 * INC/20190412.
 */
export function incorporationPaper(company: Company): SamplePaper {
  const { name, address, countryCode } = BUYERS[company];
  const { registry, incorporated } = REGISTERED[company];
  return {
    docType: 'incorporation',
    title: 'Certificate of Incorporation',
    issuer: registry,
    country: countryCode,
    documentNumber: `INC/${incorporated.replaceAll('-', '')}`,
    issueDate: incorporated,
    legalName: name,
    registrationNumber: REGISTRATION_NUMBERS[company],
    incorporationDate: incorporated,
    registeredAddress: address,
  };
}

/**
 * Cuts the two leading characters off the VAT number, so MT12345678 would give VAT/12345678. The
 * day of incorporation also serves as the day of issue.
 */
export function vatPaper(company: Company): SamplePaper {
  const { name, countryCode, vatId } = BUYERS[company];
  return {
    docType: 'vat_tax',
    title: 'VAT Registration Certificate',
    issuer: 'Tax and Customs Administration',
    country: countryCode,
    documentNumber: `VAT/${vatId.slice(2)}`,
    issueDate: REGISTERED[company].incorporated,
    legalName: name,
    vatNumber: vatId,
  };
}

/** What every paper of a yacht has. `more` replaces any of it, and its `vessel` any of her facts. */
function yachtPaper(
  yacht: Yacht,
  own: Pick<SamplePaper, 'docType' | 'title'> & Partial<SamplePaper>,
  more: Partial<SamplePaper>,
) {
  const { name, imo, officialNumber } = YACHTS[yacht];
  const usual = { issuer: FLAG_AUTHORITY, country: 'MT', issueDate: '2025-03-14' };
  // For Aurelia, vessel_registry gives REGISTRY/19427. The number follows the paper's own docType,
  // so a docType in `more` does not change it, but a documentNumber there replaces it.
  const documentNumber = `${own.docType.replace('vessel_', '').toUpperCase()}/${officialNumber}`;
  // Later spreads win. vessel is merged separately and last, because a partial vessel in `more`
  // would otherwise replace all her other facts.
  return { ...usual, documentNumber, ...own, ...more, vessel: { name, imo, ...own.vessel, ...more.vessel } };
}

/** It has no MMSI: that is on the radio licence. */
export function registryPaper(yacht: Yacht, more: Partial<SamplePaper> = {}): SamplePaper {
  // Names what to leave out, so a field added to YACHTS appears on the registry paper unless it is
  // listed here as well.
  const { mmsi: _mmsi, guests: _guests, crew: _crew, cabins: _cabins, ...facts } = YACHTS[yacht];
  // Relies on each yacht having the same key as the company that owns her; a new yacht needs a
  // buyer under her key.
  const owner = BUYERS[yacht].name;
  const vessel = { type: 'Motor yacht', flag: 'Malta', portOfRegistry: 'Valletta', ...facts, owner };
  const own = { docType: 'vessel_registry', title: 'Certificate of Registry', legalName: owner, vessel };
  return yachtPaper(yacht, own, more);
}

export function radioPaper(yacht: Yacht, more: Partial<SamplePaper> = {}): SamplePaper {
  const { mmsi, callSign } = YACHTS[yacht];
  return yachtPaper(yacht, { docType: 'vessel_radio', title: 'Ship Radio Licence', vessel: { mmsi, callSign } }, more);
}

export function classPaper(yacht: Yacht, more: Partial<SamplePaper> = {}): SamplePaper {
  const { lengthOverall, grossTonnage, guests, crew, cabins } = YACHTS[yacht];
  // Passed as one of the paper's own fields, this replaces the flag authority as issuer, and it is
  // named again among the facts as the class society.
  const issuer = 'Tyrrhenian Register of Shipping';
  const classed = { classSociety: issuer, classNotation: 'Hull, Machinery, Yacht, Unrestricted navigation' };
  const vessel = { lengthOverall, grossTonnage, guests, crew, cabins, ...classed };
  return yachtPaper(yacht, { docType: 'vessel_class', title: 'Class Certificate', issuer, vessel }, more);
}

export function paperMark(paper: SamplePaper): string {
  return markOf(MARK, paper);
}

/**
 * The record comes back through JSON: a field that was undefined is absent, while a null is still
 * null.
 */
export function paperInside(bytes: Buffer): SamplePaper | null {
  return markInside(MARK, bytes);
}
