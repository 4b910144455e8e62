/** A sample seafarer's certificate, which carries what a careful reader would make of it. */
import { longDayText } from '#shared/written-days';
import { markInside, markOf } from './marks';

/**
 * Builds a PDF certificate from default facts and the caller's changes, and reads the facts back
 * from its bytes. certificatePdf prints some of them and embeds the whole record as a mark;
 * certificateInside decodes that mark and does not look at the printed text. Both must use the
 * same label.
 */
const MARK = 'sample-certificate:';

const MEDICAL = {
  holder: 'Nina Calleja',
  type: 'medical',
  name: 'Seafarer medical certificate',
  number: 'ENG1-448201',
  issuer: 'Harbour Clinic, Valletta',
  issued_on: '2026-02-09',
  expires_on: '2028-02-08',
};

type SampleCertificate = typeof MEDICAL;

export async function certificatePdf(facts: Partial<SampleCertificate> = {}): Promise<Buffer> {
  const { FOOTER_TOP, LABEL, LEFT, MUTED, markedPdf, Sheet } = await import('./sheet');
  const certificate = { ...MEDICAL, ...facts };
  const printed = {
    HOLDER: certificate.holder,
    NUMBER: certificate.number,
    'ISSUED BY': certificate.issuer,
    VALID: `From ${longDayText(certificate.issued_on)} until ${longDayText(certificate.expires_on)}`,
  };
  return markedPdf(certificate.name, markOf(MARK, certificate), (pdf) => {
    const sheet = new Sheet(pdf, '#17604f');
    sheet.text(certificate.name, LEFT, 100, { size: 25, color: sheet.accent });
    // The order of the keys in printed is the order on the page. Rows stand 50 apart: NUMBER, at
    // index 1, has its heading at 210 and its value at 230.
    Object.entries(printed).forEach(([heading, value], index) => {
      sheet.text(heading, LEFT, 160 + index * 50, LABEL);
      sheet.text(value, LEFT, 180 + index * 50, { size: 14 });
    });
    sheet.text('Specimen. This certificate is made up and proves nothing.', LEFT, FOOTER_TOP + 39, { color: MUTED });
  });
}

/** Null for a file that is no sample certificate. */
export function certificateInside(bytes: Buffer): SampleCertificate | null {
  return markInside(MARK, bytes);
}
