import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { invoicePdf, paperPdf, receiptPhoto } from '#sandbox/model/samples';
import type { SamplePaper } from '#sandbox/model/samples/papers';
import type { SampleFacts } from '#sandbox/model/samples/reading';
import { temporaryFolder } from './folder';

/** Writes a sample into a folder of its own and answers its path: a photo for a .jpg name, else a PDF. */
export async function sampleFile(facts: SampleFacts = {}, name = 'invoice.pdf'): Promise<string> {
  const path = join(temporaryFolder(), name);
  writeFileSync(path, await (name.endsWith('.jpg') ? receiptPhoto(facts) : invoicePdf(facts)));
  return path;
}

/** The same for a company's or a vessel's paper. */
export async function paperFile(paper: SamplePaper, name = `${paper.title}.pdf`): Promise<string> {
  const path = join(temporaryFolder(), name);
  writeFileSync(path, await paperPdf(paper));
  return path;
}
