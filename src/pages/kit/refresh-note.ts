/** A screen's own words on how fresh its data are. The window's head shows them while no time of a refresh is known. */
import { listeners } from './listeners';

const watchers = listeners<[words: string | null]>();

export const setHeadRefreshNote = watchers.tell;
export const onHeadRefreshNote = watchers.add;
