import { pushLocalRecords } from '#core/sharing/records/local/sync';
import { RECORDED_DAYS } from '#sandbox/demo/voyage';
import { paperPdf, yachtPhoto } from '#sandbox/model/samples';
import { classPaper, radioPaper, registryPaper } from '#sandbox/model/samples/papers';
import { addDays, addMonths, localDay } from '#shared/days';
import type { Visit } from './visit';

/**
 * Aurelia gets a photo and three papers. Her class certificate is the oldest, has another tonnage and
 * a survey due, and her radio licence ends soon.
 */
export async function fileVesselPapers({ bridge, host, file, mcIdOf }: Visit): Promise<void> {
  const mcId = mcIdOf('aurelia');
  const inMonths = (count: number) => addMonths(localDay(), count);
  const papers = [
    registryPaper('aurelia', { issueDate: inMonths(-4), expiryDate: addDays(inMonths(8), -1) }),
    radioPaper('aurelia', { issueDate: inMonths(-14), expiryDate: addDays(localDay(), 12) }),
    classPaper('aurelia', {
      issueDate: inMonths(-21),
      expiryDate: inMonths(39),
      vessel: { grossTonnage: '392', nextSurvey: inMonths(3) },
    }),
  ];
  for (const paper of papers) {
    host.answers.openFiles.push([file(`${paper.title}.pdf`, await paperPdf(paper))]);
    const added = await bridge.vesselAddPaper(mcId);
    if (!added?.changed.length) throw new Error(`Aurelia's ${paper.title} gave no facts: ${added?.parseError}`);
  }
  await bridge.vesselSaveTyped(mcId, { homePort: 'Antibes' });
  host.answers.openFiles.push([file('At anchor.jpg', await yachtPhoto())]);
  await bridge.vesselAddPhoto(mcId);
}

/** Her MMSI reaches the service, which then hands out her track. */
export async function fetchTrack({ bridge, mcIdOf }: Visit): Promise<void> {
  const mcId = mcIdOf('aurelia');
  await pushLocalRecords(mcId);
  await bridge.vesselRefresh(mcId, { from: addDays(localDay(), -RECORDED_DAYS - 1), to: localDay(), reason: 'user' });
}
