/** Made-up suppliers and buyers. Their VAT numbers and IBANs have correct check digits. */
import { DEMO_COMPANIES, type DemoCompanyName } from '#sandbox/demo/people';
import type { Category } from '#shared/categories';
import { accountAt } from './banks';

/**
 * Only the name is required. On a till slip, a missing, null or empty address or VAT number simply
 * leaves out its lines.
 */
export interface Party {
  name: string;
  /**
   * Parts are separated by a comma and a space, because the till slip breaks the address there:
   * "14 Triq il-Marina, Kalkara KKR 1522, Malta" becomes three centred lines.
   */
  address?: string | null;
  countryCode?: string | null;
  vatId?: string | null;
}

/**
 * `sampleReading` takes `vatRate`, `color` and `sells` out and copies all the rest into the
 * reading as its vendor. A member added here therefore shows up in readings unless it is taken out
 * there as well.
 */
export interface Supplier extends Party {
  email?: string | null;
  /**
   * No entry below writes out its bank details beside the IBAN; whatever `accountAt` returns for
   * that IBAN is spread into the entry.
   */
  iban?: string | null;
  bic?: string | null;
  bankName?: string | null;
  /** The rate that it usually charges. */
  vatRate: number;
  /** The colour of its letterhead. */
  color: string;
  /** What it usually sells. */
  sells: { description: string; category: Category };
}

/**
 * `satisfies` checks each entry against `Supplier` but keeps the exact keys, so a misspelt
 * supplier fails to compile. `chandler` is the vendor of a sample that names none. With only a
 * total given, the rate here decides the split: 1180 from `chandler` at 18% is 1000 net and 180
 * VAT, while from `provisions` at 5.5% it is 1118.48 and 61.52.
 */
export const SUPPLIERS = {
  chandler: {
    name: 'Kalkara Marine Supplies Ltd',
    address: '14 Triq il-Marina, Kalkara KKR 1522, Malta',
    countryCode: 'MT',
    vatId: 'MT21840608',
    email: 'accounts@kalkara-marine.example',
    ...accountAt('MT78HRBR22013000000040018823761'),
    vatRate: 18,
    color: '#16466b',
    sells: { description: 'Engine room spares and filters', category: 'Maintenance & repairs' },
  },
  marina: {
    name: 'Port Sainte-Claire SAS',
    address: 'Quai des Pêcheurs, 06600 Antibes, France',
    countryCode: 'FR',
    vatId: 'FR37813274651',
    email: 'accounts@port-sainte-claire.example',
    ...accountAt('FR7130417006120004821376552'),
    vatRate: 20,
    color: '#0f6b72',
    sells: { description: 'Berth and port dues', category: 'Berthing & port' },
  },
  fuel: {
    name: 'Bunkeraggi del Ponente S.r.l.',
    address: 'Molo di Levante 8, 18038 Sanremo, Italy',
    countryCode: 'IT',
    vatId: 'IT01748230081',
    email: 'accounts@bunkeraggi-ponente.example',
    ...accountAt('IT45K0617522700000001482390'),
    vatRate: 22,
    color: '#a3431d',
    sells: { description: 'Marine gasoil', category: 'Fuel & bunkering' },
  },
  shipyard: {
    name: 'Astilleros Cala Blava S.L.',
    address: 'Moll Vell 21, 07012 Palma, Spain',
    countryCode: 'ES',
    vatId: 'ESB57482135',
    email: 'accounts@calablava.example',
    ...accountAt('ES8504872017412000318845'),
    vatRate: 21,
    color: '#28357a',
    sells: { description: 'Hull and running gear service', category: 'Maintenance & repairs' },
  },
  agent: {
    name: 'Jadran Yacht Agency d.o.o.',
    address: 'Obala Lazareta 3, 21000 Split, Croatia',
    countryCode: 'HR',
    vatId: 'HR47193820566',
    email: 'accounts@jadran-agency.example',
    ...accountAt('HR7124810001120483756'),
    vatRate: 25,
    color: '#1c5e9e',
    sells: { description: 'Clearance and agency fee', category: 'Agency & management' },
  },
  provisions: {
    name: 'Marché du Vieux Port SARL',
    address: '7 rue Aubernon, 06600 Antibes, France',
    countryCode: 'FR',
    vatId: 'FR76529481376',
    email: 'accounts@marche-vieux-port.example',
    ...accountAt('FR5330417006120007730415218'),
    vatRate: 5.5,
    color: '#3d6b35',
    sells: { description: 'Fresh provisions', category: 'Provisions & supplies' },
  },
  telecom: {
    name: 'Nordlicht Satcom GmbH',
    address: 'Am Sandtorkai 41, 20457 Hamburg, Germany',
    countryCode: 'DE',
    vatId: 'DE314729589',
    email: 'accounts@nordlicht-satcom.example',
    ...accountAt('DE84200417330048217700'),
    vatRate: 19,
    color: '#4a3b82',
    sells: { description: 'Satellite internet, one month', category: 'Utilities & telecom' },
  },
} satisfies Record<string, Supplier>;

/**
 * Names come from the demo companies, so that a sample and the demo agree on them. `aurelia` is
 * the buyer when a sample names none, except on a receipt, which then has no buyer at all.
 */
export const BUYERS = {
  aurelia: {
    name: DEMO_COMPANIES.aurelia.name,
    address: 'Level 2, Pinto Wharf, Valletta FRN 1913, Malta',
    countryCode: 'MT',
    vatId: 'MT26413737',
  },
  boreas: {
    name: DEMO_COMPANIES.boreas.name,
    address: 'Level 2, Pinto Wharf, Valletta FRN 1913, Malta',
    countryCode: 'MT',
    vatId: 'MT27195224',
  },
  holding: {
    name: DEMO_COMPANIES.holding.name,
    address: '48 Triq San Pawl, Valletta VLT 1212, Malta',
    countryCode: 'MT',
    vatId: 'MT23906830',
  },
  management: {
    name: DEMO_COMPANIES.management.name,
    address: '12 avenue de Verdun, 06600 Antibes, France',
    countryCode: 'FR',
    vatId: 'FR17794315283',
  },
} satisfies Record<string, Party>;

/**
 * Partial, so a look-up by company name can give undefined. The French number is also the last
 * nine digits of that buyer's VAT number, FR17794315283, so the two have to change together.
 */
export const REGISTRATION_NUMBERS: Partial<Record<DemoCompanyName, string>> = {
  aurelia: 'C 91427',
  boreas: 'C 96308',
  holding: 'C 78215',
  management: '794 315 283',
};
