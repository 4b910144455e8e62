/** The company's payroll folder: contracts, certificate scans, payslips and settlements. */
import { existsSync } from 'node:fs';
import { extname, isAbsolute, join } from 'node:path';
import { ensureDir, isInside, writeFileAtomic } from '#core/base/files';
import { sha256Hex } from '#core/base/hash';
import { readPaper } from '#core/documents/files';
import { clientFolder } from '#core/store/managed-clients';

export function payrollDir(mcId: number): string {
  return ensureDir(clientFolder(mcId, 'payroll'));
}

/** A path in a payroll row is uploaded to the vault and opened with the system, so a page may name no other. */
export function isPayrollFile(mcId: number, path: string): boolean {
  return isAbsolute(path) && isInside(clientFolder(mcId, 'payroll'), path);
}

/** Copies a chosen file in, under a name that its content decides. */
export async function keepInPayrollFolder(
  mcId: number,
  source: string,
  prefix: string,
  digits = 12,
): Promise<{ path: string; sha256: string }> {
  const bytes = await readPaper(source);
  const sha256 = sha256Hex(bytes);
  const path = join(payrollDir(mcId), `${prefix}-${sha256.slice(0, digits)}${extname(source).toLowerCase() || '.pdf'}`);
  if (!existsSync(path)) writeFileAtomic(path, bytes);
  return { path, sha256 };
}
