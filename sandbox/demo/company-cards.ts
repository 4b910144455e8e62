/** Each demo company's card, and what its register says. Aurelia's is complete and verified; Boreas's is left to be done. */
import { paperPdf } from '#sandbox/model/samples';
import { incorporationPaper, REGISTERED, vatPaper } from '#sandbox/model/samples/papers';
import { BUYERS } from '#sandbox/model/samples/parties';
import { addItem } from '#sandbox/network/company-card/cards';
import { addDocument, setLogo } from '#sandbox/network/company-card/routes';
import type { Sandbox } from '#sandbox/sandbox';
import type { Officer } from '#shared/company/verification';
import { addDays, localDay } from '#shared/days';
import { accountAt } from '../model/samples/banks';
import { ACCOUNTS } from './books/accounts';
import { DEMO_COMPANIES, DEMO_PEOPLE } from './people';

/**
 * Builds the company cards together with the register entries and watch list against which they
 * can be checked. Each company of this type first gets a register entry and a basic card from the
 * same sample data, and one then gets its logo, papers, bank details and an approved verification.
 * The basic pass comes first because later steps append to the lists that it starts. The personal
 * account is not a key of this type, so its card is filled separately at the end. Everything is
 * written into the sandbox's shared network stores.
 */
type Company = keyof typeof BUYERS;

/**
 * Aurelia's second tax registration. It is added without a start date, unlike the one that comes
 * from her sample data.
 */
export const AURELIA_FRENCH_VAT = 'FR43884213760';

/** Boreas has moved, and only the register knows. */
export const BOREAS_REGISTER_ADDRESS = '7 Triq ix-Xatt, Ta’ Xbiex XBX 1027, Malta';

const HELENA: Officer = { name: DEMO_PEOPLE.owner.name, role: 'Director', nationality: 'DE', share: 100 };
const SECRETARY: Officer = { name: DEMO_PEOPLE.accountant.name, role: 'Company secretary', nationality: 'MT' };
/**
 * This name is also the key of the watch list entry, so the officer on the register and the listed
 * person match by exact spelling.
 */
const LISTED_DIRECTOR = { name: 'Viktor Dragomir', role: 'Director', nationality: 'RO' };

/**
 * The record type demands an entry for each company, so a new buyer without officers fails to
 * compile. Spreading copies the officers when the register is filled, so the shared constants stay
 * unchanged.
 */
const OFFICERS: Record<Company, Officer[]> = {
  aurelia: [HELENA, SECRETARY],
  boreas: [HELENA, LISTED_DIRECTOR, SECRETARY],
  holding: [HELENA, SECRETARY],
  management: [{ name: DEMO_PEOPLE.manager.name, role: 'Gérant', nationality: 'IT', share: 100 }],
};

/**
 * Writes the same facts to two places, the register and the card. The differences between them are
 * deliberate: Boreas's register entry has another address, and its card lacks the number and date
 * that its register entry has.
 */
function seedCompany({ network: { cards, verifications } }: Sandbox, company: Company): void {
  const { name, address, countryCode: country, vatId } = BUYERS[company];
  const { incorporated } = REGISTERED[company];
  const { registrationNumber } = incorporationPaper(company);
  verifications.register.push({
    company: {
      name,
      registration_number: registrationNumber,
      type: country === 'FR' ? 'Société à responsabilité limitée' : 'Private limited company',
      registry_status: 'Active',
      incorporated,
      address: company === 'boreas' ? BOREAS_REGISTER_ADDRESS : address,
      country,
      tax_number: vatId,
    },
    people: OFFICERS[company].map((officer) => ({ ...officer, since: incorporated })),
  });
  cards.change(DEMO_COMPANIES[company].uid, (card) => {
    card.fields['addresses.registered'] = address;
    // Comes before the early return, so Boreas too has its tax registration and its old registered
    // address on the card.
    addItem(card, 'tax.registrations', { country, vat_number: vatId, valid_from: incorporated });
    if (company === 'boreas') return;
    card.fields['identity.registration_number'] = registrationNumber;
    card.fields['identity.incorporation_date'] = incorporated;
  });
}

/** A gold sail over a wave. */
async function drawLogo(): Promise<Buffer> {
  // Loaded here, so the native canvas library is needed only once a logo is drawn.
  const { createCanvas, Path2D } = await import('@napi-rs/canvas');
  const canvas = createCanvas(192, 192);
  const pen = canvas.getContext('2d');
  pen.fillStyle = '#12304f';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.fillStyle = '#e0b85c';
  // Two shapes in one path, with a gap from x = 90 to x = 100 between the sails.
  pen.fill(new Path2D('M100 32 Q146 78 142 128 H100 Z M90 56 V128 H48 Z'));
  // T mirrors the previous control point: (67, 150) about (96, 142) gives (125, 134), so the
  // wave's top edge dips and then rises without a kink.
  pen.fill(new Path2D('M38 140 Q67 150 96 142 T154 142 Q140 164 100 158 T38 140 Z'));
  return canvas.toBuffer('image/png');
}

/**
 * Pairs the PDF's bytes with the fields that describe it, both taken from one paper, so that the
 * card and the document agree. A paper without an expiry date gets null.
 */
async function samplePaper(paper: ReturnType<typeof vatPaper>, filename: string) {
  const fields = {
    doc_type: paper.docType,
    name: paper.title,
    document_number: paper.documentNumber,
    issue_date: paper.issueDate,
    expiry_date: paper.expiryDate ?? null,
    filename,
  };
  return { bytes: await paperPdf(paper), fields };
}

async function completeAurelia({ network: { cards, verifications } }: Sandbox): Promise<void> {
  const { uid, name } = DEMO_COMPANIES.aurelia;
  const { iban, bic, bankName } = accountAt(ACCOUNTS.aurelia.main.iban);
  // The logo and both papers are made before the card is opened for change, because the callback
  // below is synchronous and can't await them.
  const logo = await drawLogo();
  const certificate = await samplePaper(incorporationPaper('aurelia'), 'certificate-of-incorporation.pdf');
  // The expiry date replaces whatever the sample has, so the paper is always 40 days from
  // expiring, whenever the sandbox is seeded.
  const expiring = await samplePaper({ ...vatPaper('aurelia'), expiryDate: addDays(localDay(), 40) }, 'vat-malta.pdf');
  cards.change(uid, (card) => {
    Object.assign(card.fields, {
      'contact.billing_email': 'accounts@aurelia.example',
      'contact.phone': '+356 2124 0100',
      'contact.website': 'https://www.aurelia.example',
      'bank.details': { holder: name, bank: bankName, iban, bic },
    });
    addItem(card, 'addresses.list', { address: BUYERS.aurelia.address, location: 'Head office', country: 'MT' });
    addItem(card, 'addresses.list', { address: 'Port Vauban, 06600 Antibes', location: 'Summer berth', country: 'FR' });
    addItem(card, 'tax.registrations', { country: 'FR', vat_number: AURELIA_FRENCH_VAT });
    // The certificate is stored as verified and locked. The VAT paper below is added with neither
    // mark.
    addDocument(card, certificate.bytes, { ...certificate.fields, verification_status: 'verified', locked: true });
    addDocument(card, expiring.bytes, expiring.fields);
    setLogo(card, uid, logo);
  });
  // Opened after the card is complete, and approved at once, so no open case is left for Aurelia.
  verifications.decide(verifications.open({ kind: 'kyb', companyUid: uid }, DEMO_PEOPLE.manager.name), 'approved');
}

export async function seedCompanyCards(sandbox: Sandbox): Promise<string[]> {
  for (const company of ['aurelia', 'boreas', 'holding', 'management'] as const) seedCompany(sandbox, company);
  await completeAurelia(sandbox);
  const { cards, verifications } = sandbox.network;
  verifications.watchList.set(LISTED_DIRECTOR.name, [
    { caption: 'Viktor A. Dragomir, former deputy minister', kinds: ['PEP'], match_score: 87, review: 'Unreviewed' },
  ]);
  // Outside the loop above, so the registered address and tax entry that the other cards get there
  // are set here.
  cards.change(DEMO_COMPANIES.personal.uid, (card) => {
    Object.assign(card.fields, {
      'identity.date_of_birth': '1971-09-23',
      'identity.nationality': 'DE',
      'contact.billing_email': DEMO_PEOPLE.owner.email,
      'addresses.registered': '21 Tigné Seafront, Sliema SLM 3011, Malta',
    });
    addItem(card, 'tax.registrations', { country: 'MT', tax_number: '0412771A' });
  });
  return [];
}
