/** Reads a company's papers, finds it in its register, and says what kind of company it is. */
import { maxBy, sumBy } from '#shared/collections';
import { citing, type ModelAnswer, type Prompt } from '../prompt';
import { incorporationPaper, paperInside } from '../samples/papers';

/** Boreas is too young to be found, which leaves its gaps to papers and to the register check. */
const FOUND_ON_THE_WEB = ['aurelia', 'holding', 'management'] as const;

/** What speaks for each kind, and how much. */
const KIND_CLUES = [
  {
    type: 'vessel',
    weight: 4,
    clue: /^Vessel (?:particulars|papers) held/m,
    reason: 'It holds a vessel’s papers or particulars.',
  },
  { type: 'vessel', weight: 2, clue: /company type: yacht_spv/, reason: 'It is on record as a yacht-owning company.' },
  {
    type: 'vessel',
    weight: 2,
    clue: /categories:.*(?:Berthing|bunkering)/,
    reason: 'Its bank movements include berths or fuel.',
  },
  { type: 'vessel', weight: 1, clue: /label:.*(?:Yachting|Marine)/i, reason: 'Its name points to a yacht.' },
  { type: 'holding', weight: 3, clue: /^It owns \d/m, reason: 'It owns other companies.' },
  { type: 'holding', weight: 2, clue: /company type: holding/, reason: 'It is on record as a holding company.' },
  { type: 'holding', weight: 1, clue: /label:.*Holding/i, reason: 'Its name says that it is a holding.' },
  { type: 'shore', weight: 2, clue: /company type: shore_based/, reason: 'It is on record as a shore-based business.' },
  {
    type: 'shore',
    weight: 1,
    clue: /label:.*(?:Management|Agency)/i,
    reason: 'Its name is that of a service business.',
  },
  { type: 'personal', weight: 4, clue: /company type: personal/, reason: 'It is on record as one person’s account.' },
];

function readPaper({ files: [file] }: Prompt): unknown {
  const paper = file && paperInside(file.bytes);
  if (paper) return { vessel: null, ...paper, confidence: 0.96 };
  const isPhoto = file?.mediaType.startsWith('image/') && !file.reading;
  return { docType: isPhoto ? 'vessel_photo' : 'other', vessel: null, confidence: 0.3 };
}

function lookUp({ text }: Prompt): unknown {
  const papers = FOUND_ON_THE_WEB.map(incorporationPaper);
  const found = papers.find(({ legalName }) => text.includes(`Legal name on file: ${legalName}`));
  if (!found) return { legal_name: null, confidence: 0.1 };
  const facts = {
    legal_name: found.legalName,
    registration_number: found.registrationNumber,
    registry: found.issuer,
    incorporation_date: found.incorporationDate,
    registered_address: found.registeredAddress,
    country: found.country,
    confidence: 0.9,
  };
  const url = `https://register.example/${found.country.toLowerCase()}/${found.registrationNumber?.replaceAll(' ', '')}`;
  return citing({ url, title: found.issuer }, facts);
}

function judgeKind({ text }: Prompt): unknown {
  const byKind = Map.groupBy(
    KIND_CLUES.filter(({ clue }) => clue.test(text)),
    ({ type }) => type,
  );
  const kinds = [...byKind].map(([type, clues]) => ({ type, clues, weight: sumBy(clues, (each) => each.weight) }));
  const best = maxBy(kinds, ({ weight }) => weight);
  if (!best) return { type: 'shore', confidence: 0.2, reasons: ['Nothing on file points to another kind.'] };
  const confidence = Math.min(95, 35 + 10 * best.weight) / 100;
  return { type: best.type, confidence, reasons: best.clues.map(({ reason }) => reason) };
}

export const companyAnswers: ModelAnswer[] = [
  { name: 'company paper', matches: ({ system }) => system.includes('official company papers'), answer: readPaper },
  { name: 'register look-up', matches: ({ text }) => text.includes('in its official register'), answer: lookUp },
  { name: 'company kind', matches: ({ text }) => text.endsWith('What kind of company is this?'), answer: judgeKind },
];
