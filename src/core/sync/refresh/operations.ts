/*
 * Offers the refreshes of one company and of all companies to the pages, passing ids and options
 * through a conversion before they reach the functions that do the work.
 */
import type { Operations, Sender } from '#bridge/operations';
import { idOf, idOrNull } from '#shared/values';
import { restoreOnFirstRun } from '../older-road/restore';
import { companyRefreshStatus, refreshCompany } from './company';
import { syncAllNow, syncAllStatus } from './sync-all';

export const refreshOperations = {
  companyRefresh: (_sender: Sender, id: number | null) => refreshCompany(idOrNull(id)),
  companyRefreshStatus: (_sender: Sender, id: number | null) => companyRefreshStatus(idOrNull(id)),
  // Without options the banks are left out and just the network step runs.
  syncAllNow: (_sender: Sender, options?: { banks?: boolean }) => syncAllNow({ banks: Boolean(options?.banks) }),
  syncAllStatus: (_sender: Sender) => syncAllStatus(),
  syncRestoreMachine: (_sender: Sender, id: number) => restoreOnFirstRun(idOf(id), { force: true }),
} satisfies Operations;
