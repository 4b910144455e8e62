/** The kinds of paper that a vessel has. Each is filed among the company's documents as "vessel_<kind>". */

/** The title of a paper that has none of its own. */
export const PAPER_TITLE = {
  registry: 'Certificate of Registry',
  radio: 'Ship Radio Licence',
  tonnage: 'Tonnage Certificate',
  class: 'Class Certificate',
  builder: 'Builder’s Certificate',
  commercial: 'Commercial use licence',
  safety: 'Safety certificate',
  survey: 'Survey report',
  photo: 'Photo',
};

export type PaperKind = keyof typeof PAPER_TITLE;
export type VesselDocType = `vessel_${PaperKind}`;

const PAPER_KINDS = Object.keys(PAPER_TITLE) as PaperKind[];

export const PHOTO_DOC_TYPE: VesselDocType = 'vessel_photo';
export const VESSEL_DOC_TYPES = PAPER_KINDS.map((kind): VesselDocType => `vessel_${kind}`);

export function paperKindOf(docType: unknown): PaperKind | null {
  return PAPER_KINDS.find((kind) => docType === `vessel_${kind}`) ?? null;
}

export function isVesselDocType(docType: unknown): docType is VesselDocType {
  return paperKindOf(docType) !== null;
}
