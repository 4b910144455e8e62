/** What a document's line pays for, by the words that suppliers around the Mediterranean use for it. */
import type { Category } from '#shared/categories';

/** In a phrase, a blank stands for any run of white space, "…" for the rest of a word and "+" for at least one more letter. */
function wholeWords(...phrases: string[]): RegExp {
  const alternatives = phrases
    .join('|')
    .replaceAll('+', String.raw`\p{L}+`)
    .replaceAll('…', String.raw`[\p{L}\p{N}_]*`)
    .replaceAll(' ', String.raw`\s+`);
  return new RegExp(String.raw`(?<![\p{L}\p{N}_])(?:${alternatives})(?![\p{L}\p{N}_])`, 'iu');
}

/** The first entry that matches decides. */
const WORDS: [category: Category, words: RegExp][] = [
  [
    'Fuel & bunkering',
    wholeWords(
      'fuel',
      'diesel',
      'euro\\s?diesel',
      'gas[\\s\\-]?oil',
      'bunker…',
      'gorivo',
      'goriva',
      'dizel',
      'eurodizel',
      'carburant',
      'gasolio',
      'kraftstoff',
      'petrol',
      'benzin…',
      'euro\\s?super',
      'unleaded',
      'gasoline',
      '(super|bmb)\\s?(95|98)',
    ),
  ],
  [
    'Berthing & port',
    wholeWords(
      'berth',
      'moorings?',
      'marina',
      'port (dues|fees?|booking|charges)',
      'anchorage',
      'veza?',
      'ormeggio',
      'liegeplatz',
      'amarre',
      'garbage',
      'waste',
      'otpad',
      'smeće',
      'harbour dues',
      'lučk+ pristojb+',
    ),
  ],
  [
    'Agency & management',
    wholeWords(
      'clearance',
      'harbou?r master',
      'port police',
      'customs formalit…',
      'carinjenj…',
      'ulazna kontrola',
      'izlazna kontrola',
      'agency fee',
      'agencijsk+',
      'ship agent',
      'management fee',
    ),
  ],
  [
    'Taxes & duties',
    wholeWords('tourist tax', 'sojourn tax', 'boravišn+', 'vignette', 'navigation permit', 'duty', 'duties', 'excise'),
  ],
  [
    'Maintenance & repairs',
    wholeWords(
      'spare parts?',
      'repair…',
      'service of',
      'servicing of',
      'shipyard',
      'antifouling',
      'polish…',
      'maintenance',
    ),
  ],
  ['Provisions & supplies', wholeWords('provisions?', 'groceries', 'catering supplies', 'water delivery')],
  ['Insurance', wholeWords('insurance', 'premium for hull', 'P\\s*&\\s*I')],
  ['Travel & transport', wholeWords('flight', 'airfare', 'taxi', 'transfer to airport', 'train ticket')],
];

export function categoryByWords(description: string): Category | null {
  return WORDS.find(([, words]) => words.test(description))?.[0] ?? null;
}
