/*
 * Maps the crew calls of the bridge onto the crew functions, so that what arrives is narrowed
 * before the work starts. Reading, picking, opening and inviting resolve the company id through
 * companyOf, while saving, deciding on and removing a certificate run inside write, which hands
 * the callback the id to use. Certificate ids go through idOf and the certificate form through
 * record. The sender is accepted for the shared signature and not used.
 */
import type { Operations, Sender } from '#bridge/operations';
import { recordAuthorLabel } from '#core/sharing/records/kinds';
import { getOrThrow } from '#core/store/managed-clients';
import type { CertificateInput } from '#shared/crew';
import { idOf, record, text } from '#shared/values';
import { companyOf, write } from '../operations';
import { decideCertificate, openCertificateFile, removeCertificate, saveCertificate } from './certificates';
import { inviteToVarnholt } from './invitations';
import { crewOverview, crewProfile, crewRenewals } from './profiles';
import { pickCertificateScan } from './scans';

export const crewOperations = {
  crewOverview: (_sender: Sender, id: number) => crewOverview(companyOf(id)),
  crewProfile: (_sender: Sender, id: number, crewKey: string) => crewProfile(companyOf(id), text(crewKey)),
  crewRenewals: (_sender: Sender, id: number) => crewRenewals(companyOf(id)),
  // getOrThrow runs before the picker, so an id it throws on never gets as far as a file dialog.
  crewCertificateScan: (_sender: Sender, id: number) => pickCertificateScan(getOrThrow(companyOf(id)).id),
  crewCertificateSave: (_sender: Sender, id: number, certificate: CertificateInput) =>
    write(id, (mcId) => saveCertificate(mcId, record(certificate))),
  // The author label is made here, so the caller sends the decision but not who took it.
  crewCertificateDecide: (_sender: Sender, id: number, certificateId: number, decision: 'confirmed' | 'rejected') =>
    write(id, (mcId) => decideCertificate(mcId, idOf(certificateId), decision, recordAuthorLabel())),
  crewCertificateRemove: (_sender: Sender, id: number, certificateId: number) =>
    write(id, (mcId) => removeCertificate(mcId, idOf(certificateId))),
  crewCertificateOpen: (_sender: Sender, id: number, certificateId: number) =>
    openCertificateFile(companyOf(id), idOf(certificateId)),
  crewInvite: (_sender: Sender, id: number, employeeId: number, email?: string | null) =>
    inviteToVarnholt(companyOf(id), idOf(employeeId), email),
} satisfies Operations;
