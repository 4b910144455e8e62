/** Gives each line of a document its nature. */
import { isOneOf } from '#shared/values';
import type { FiscalDocument, VatLineItem } from '../document';
import { type Citation, cite, DIR } from '../law/citations';
import { GOODS_NATURES, type KnownNature, type Nature, natureByCategory, natureByWords } from '../natures';
import type { BuiltLine } from './build';

export type NatureSource = 'override' | 'words' | 'supplier' | 'reader-category' | 'document' | 'none';

export interface FoundNature {
  nature: Nature;
  from: NatureSource;
  /** Only a ledger category tells it, and one covers more than one thing: a toll and a hotel are filed with the flights. */
  byCategory?: boolean;
}

export interface LineNatureContext {
  /** What a person set for this line. */
  override?: KnownNature | null;
  supplierRule?: KnownNature | null;
  documentText?: string | null;
  /** The ledger category of the payment that the document is linked to. */
  paymentCategory?: string | null;
}

const RAW_TEXT_SEARCHED = 600;

/** With several items the raw text is left out: the words of one item would decide for the others. */
export function documentTextOf({ vendor, lineItems, rawText }: FiscalDocument): string {
  const opening = (lineItems?.length ?? 0) <= 1 ? (rawText ?? '').slice(0, RAW_TEXT_SEARCHED) : '';
  return `${vendor?.name ?? ''} ${opening}`;
}

export function lineNature(line: VatLineItem, context: LineNatureContext): FoundNature {
  const worded = natureByWords(line.description);
  const filed = natureByCategory(line.category);
  // Among the provisions, "café" is coffee and "cleaning" a product. "Garbage" may be a marina's. Insurance may pay for a repair.
  const isPaidByInsurance = worded === 'insurance' && isOneOf(filed, ['repair', 'professional']);
  const isVague = filed === 'provisions' || (filed !== null && worded === 'service') || isPaidByInsurance;
  return (
    found(context.override, 'override') ??
    found(isVague ? null : worded, 'words') ??
    found(context.supplierRule, 'supplier') ??
    filedAs(line.category, 'reader-category', context) ??
    found(natureByWords(context.documentText), 'document') ??
    filedAs(context.paymentCategory, 'document', context) ?? { nature: 'unknown', from: 'none' }
  );
}

/** What is filed with the travel is a hotel or a hired car where its supplier's name says so. */
function filedAs(
  category: string | null | undefined,
  from: NatureSource,
  { documentText }: LineNatureContext,
): FoundNature | null {
  const filed = natureByCategory(category);
  const named = natureByWords(documentText);
  const isTravel = filed === 'passenger_transport' && (named === 'accommodation' || named === 'car_hire');
  const nature = found(isTravel ? named : filed, from);
  return nature && { ...nature, byCategory: named !== nature.nature };
}

function found(nature: KnownNature | null | undefined, from: NatureSource): FoundNature | null {
  return nature ? { nature, from } : null;
}

/** What a person said that a supplier sells to this company. */
export interface SupplierNature {
  name: string;
  nature: KnownNature;
  note?: string | null;
  setBy?: string | null;
  setAt?: string | null;
}

export interface DocumentNatureContext extends Pick<LineNatureContext, 'documentText' | 'paymentCategory'> {
  /** What a person set, by line index. */
  overrides?: Readonly<Record<number, KnownNature>> | null;
  supplierRule?: SupplierNature | null;
}

/** The notes and citations explain the nature, and stand first among the line's own. */
export interface NaturedLine extends BuiltLine, FoundNature {
  notes: string[];
  cites: Citation[];
}

/**
 * The natures of a document's lines. Delivery charged beside goods takes the nature of the goods. Power and water beside a berth
 * are taxed with it, and filed with the phones. A technician's or surveyor's travel is part of their work.
 */
export function withNatures(lines: readonly BuiltLine[], context: DocumentNatureContext): NaturedLine[] {
  const { overrides, supplierRule, documentText, paymentCategory } = context;
  const natured = lines.map((built): NaturedLine => {
    const natureFound = lineNature(built.line, {
      override: overrides?.[built.index],
      supplierRule: supplierRule?.nature,
      documentText,
      paymentCategory,
    });
    const notes = natureFound.from === 'supplier' && supplierRule ? [supplierRuleNote(supplierRule)] : [];
    return { ...built, ...natureFound, notes, cites: [] };
  });
  const goods = natured.find(({ nature }) => GOODS_NATURES.has(nature))?.nature;
  const hasBerth = natured.some(({ nature }) => nature === 'berth');
  const work = natured.find(({ nature }) => nature === 'repair' || nature === 'professional');
  return natured.map((line) => {
    if (line.from === 'override') return line;
    if (hasBerth && natureByCategory(line.line.category) === 'telecom')
      return { ...line, nature: 'berth', from: 'document' };
    if (work && line.nature === 'passenger_transport' && line.byCategory)
      return { ...line, nature: work.nature, from: 'document', byCategory: work.byCategory };
    return goods && line.nature === 'goods_transport' ? asPartOfGoods(line, goods) : line;
  });
}

function supplierRuleNote({ name, setBy, setAt, note }: SupplierNature): string {
  const by = setBy ? ` by ${setBy}` : '';
  const on = setAt ? ` on ${setAt.slice(0, 10)}` : '';
  return `As set for ${name} at this company${by}${on}${note ? ` — ${note}` : ''}.`;
}

function asPartOfGoods(line: NaturedLine, goods: Nature): NaturedLine {
  return {
    ...line,
    nature: goods,
    from: 'document',
    notes: [
      'Delivery charged by the seller of the goods: part of the goods supply (art. 78(b)) — taxed with the goods.',
    ],
    cites: [
      cite(
        `${DIR} art. 78(b)`,
        'Incidental expenses such as packing, transport and insurance charged by the supplier are part of the taxable amount of the supply.',
      ),
    ],
  };
}
