import { constants } from 'node:os'
import { explainFile } from '../explain-file.ts'

function codeOf(error: unknown): string {
  const { code, errno } = (error ?? {}) as { code?: unknown; errno?: number }
  // Node.js has no name for a used up quota.
  if (errno === -constants.errno.EDQUOT) return 'EDQUOT'
  // Stopped requests, ended programs and agents have numbers as codes.
  return typeof code === 'string' ? code : ''
}
/** Tells if an error belongs to one of these kinds. SQLite adds details to a code, as in "SQLITE_IOERR_READ". */
const belongsTo = (code: string, families: readonly string[]) =>
  families.some(family => code === family || code.startsWith(`${family}_`))

export const isDamage = (error: unknown) =>
  belongsTo(codeOf(error), ['SQLITE_CORRUPT', 'SQLITE_NOTADB', 'SQLITE_IOERR_SHORT_READ'])

const NO_SPACE = ['SQLITE_FULL', 'SQLITE_IOERR_SHMSIZE', 'ENOSPC']
/** SQLite doesn't tell a used up quota from a broken disk. A network drive may report it only when the file is synced. */
const NO_WRITE = ['SQLITE_IOERR_WRITE', 'SQLITE_IOERR_FSYNC', 'EDQUOT']
const NO_RIGHT = ['SQLITE_READONLY', 'SQLITE_CANTOPEN', 'EACCES', 'EPERM', 'EROFS']
/** Tells if something couldn't be written because the disk is full, or doesn't allow it. */
export const isWriteRefusal = (error: unknown) =>
  belongsTo(codeOf(error), [...NO_SPACE, ...NO_WRITE, ...NO_RIGHT])

const SENTENCES: [codes: readonly string[], sentence: string][] = [
  [NO_SPACE, 'The disk is full, so this could not be stored. Free some space and try again.'],
  [
    NO_WRITE,
    "Orvo couldn't write to the disk, so this could not be stored. If you may only use a part of it, free some of your space and try again. Otherwise, check the disk.",
  ],
  [
    ['SQLITE_READONLY'],
    "Orvo can't write into its own folder, so this could not be stored. Check its access rights and the free space, then start Orvo again.",
  ],
  [['SQLITE_CANTOPEN'], "Orvo can't open its stored records. Check the access rights of its folder."],
  [['SQLITE_BUSY'], 'Another program is using the stored records. Try again in a moment.'],
  [
    ['SQLITE_CORRUPT', 'SQLITE_NOTADB', 'SQLITE_IOERR_SHORT_READ'],
    'Some stored records are damaged. What can still be read is being brought over; try again in a moment.',
  ],
  [
    ['ERR_DLOPEN_FAILED'],
    `Orvo's database module was built for another version of Node.js than ${process.version}. Start Orvo once with "npm start" in its folder, which installs the module for this version.`,
  ],
  [['SQLITE_IOERR'], 'The disk failed. Try again, and check the disk if it happens again.'],
]

export function explainFailure(error: unknown): string {
  const sentence = SENTENCES.find(([codes]) => belongsTo(codeOf(error), codes))?.[1]
  return sentence ?? explainFile(error ?? {}) ?? ((error as Error | null)?.message || String(error))
}
