import { isViewOnlyEdition } from '#pages/navigation/edition';
import { region } from '#pages/navigation/frame';

/** The shell marks the panel when the person may look at this company's banks but not act on them. */
function isViewOnlyPerson(): boolean {
  return region('panel-portal').classList.contains('tc-bank-viewonly');
}

export function bankRights(): { mayHold: boolean; readOnly: boolean; canEdit: boolean } {
  const readOnly = isViewOnlyEdition();
  const canEdit = !isViewOnlyPerson();
  return { mayHold: canEdit && !readOnly, readOnly, canEdit };
}
