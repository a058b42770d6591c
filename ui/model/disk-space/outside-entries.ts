/*
 * Decides which unattributed disk entries can be selected or put on the allow list, and shortens
 * their paths for display. Automatic selection builds on the rule for manual selection, so it can
 * only be narrower.
 */
import type { DiskUnattributedEntry } from '@shared/contract/disk-space.ts'
import { type DiskInUse, isDeletableExternalEntry } from '@shared/disk-space/items.ts'
import { abbreviateHomePath } from '@/model/app/texts/home-path.ts'
import { shortenPath } from '@/model/pull-requests/formatters.ts'

const MAX_PATH = 44

export const canSelectExternalEntry = (entry: DiskUnattributedEntry, isOpen: boolean): boolean =>
  isOpen && isDeletableExternalEntry(entry)
/**
 * Entries in use or with a `sensitivity` can still be selected by hand.
 */
export const canAutoSelectExternalEntry = (
  entry: DiskUnattributedEntry,
  isOpen: boolean,
  inUse: DiskInUse,
): boolean => canSelectExternalEntry(entry, isOpen) && !entry.sensitivity && !inUse.has(entry.id)

/** Whether the path can be added to the allow list, whose patterns treat some characters specially. */
export const isAllowListable = ({ externalKind, path, projectId }: DiskUnattributedEntry): boolean =>
  externalKind === 'cargoTarget' && !projectId && !/[*?[\]{}\\]/.test(path)

/**
 * Abbreviates the home folder first, so that the length limit applies to the abbreviated path.
 */
export const displayDiskPath = (path: string, home: string): string =>
  shortenPath(abbreviateHomePath(path, home), MAX_PATH)
