/** The files that a request names, which must be in the company's vault. */
import { type JsonRecord, text, textOrNull } from '#shared/values';
import { refuse, requiredText } from '../refusals';
import type { Vaults } from '../vault/routes';
import type { BillFile } from './bills';

export function fileInVault(vaults: Vaults, companyUid: string, sent: JsonRecord): BillFile {
  const sha256 = requiredText(sent, 'blob');
  const blob = vaults.of(companyUid).blobs.get(sha256) ?? refuse(422, null, 'The file is not in the vault.');
  const { role, name, mime } = sent;
  return {
    sha256,
    role: text(role) || 'other',
    name: textOrNull(name),
    mime: textOrNull(mime),
    bytes: blob.bytes.length,
  };
}
