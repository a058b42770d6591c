import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { isPathInside } from '@shared/paths.ts'

const read = (path: string): string => {
  try {
    return readFileSync(path, 'latin1')
  } catch {
    return ''
  }
}
const readLink = (path: string): string => {
  try {
    return readlinkSync(path).replace(/ \(deleted\)$/, '')
  } catch {
    return ''
  }
}
const list = (path: string): string[] => {
  try {
    return readdirSync(path)
  } catch {
    return []
  }
}

interface Mount {
  device: string
  /** The folder of that device which is seen at `place`. */
  root: string
  place: string
}
/** The system writes blanks and the like as three digits, in bytes. */
const unescape = (text: string) =>
  Buffer.from(
    text.replace(/\\([0-7]{3})/g, (_, digits: string) => String.fromCharCode(parseInt(digits, 8))),
    'latin1',
  ).toString()
const readMounts = (table: string): Mount[] =>
  table.split('\n').flatMap(line => {
    const [, , device, root, place] = line.split(' ')
    return device && root && place ? [{ device, root: unescape(root), place: unescape(place) }] : []
  })
const OWN_MOUNTS = '/proc/self/mountinfo'
const isIn = (path: string, folder: string) => path !== '' && (folder === '/' || isPathInside(path, folder))

/** What is mounted in a folder, or is the folder itself: what lies there belongs to another place. Only Linux tells. */
export function findMount(folder: string): string | null {
  return readMounts(read(OWN_MOUNTS)).find(({ place }) => isIn(place, folder))?.place ?? null
}

/** Where the disk is mounted that holds a folder. */
export function findMountPoint(folder: string): string {
  const around = readMounts(read(OWN_MOUNTS)).filter(({ place }) => isIn(folder, place))
  return around.toSorted((one, other) => other.place.length - one.place.length)[0]?.place ?? folder
}

export interface Program {
  pid: number
  name: string
  /** Where it works. */
  folder: string
  /** Itself, and what it has open. */
  files: string[]
  isOurs: boolean
}
/** What we and our agents run is asked elsewhere. */
const OURS = /(^|\0)ORVO_AGENT_RUN=/
/** A git without locks only looks. */
const ONLY_LOOKS = /(^|\0)GIT_OPTIONAL_LOCKS=0/
const SHELL = /^-?(ba|da|fi|k|z)?sh$/

/** The person's programs, but for shells that wait for a command: these lose nothing. Only Linux tells. */
export function listPrograms(): Program[] {
  return list('/proc').flatMap(pid => {
    const place = `/proc/${pid}`
    if (!/^\d+$/.test(pid) || Number(pid) === process.pid) return []
    const folder = readLink(`${place}/cwd`)
    const name = folder && read(`${place}/comm`).trim()
    if (!name || (SHELL.test(name) && !read(`${place}/task/${pid}/children`).trim())) return []
    const environment = read(`${place}/environ`)
    if (ONLY_LOOKS.test(environment)) return []
    const open = list(`${place}/fd`).map(file => readLink(`${place}/fd/${file}`))
    const files = [readLink(`${place}/exe`), ...open].filter(path => path.startsWith('/'))
    return [{ pid: Number(pid), name, folder, files, isOurs: OURS.test(environment) }]
  })
}
/** A program that works in a folder, or has a file in it open. */
export function findProgramIn(folder: string): string | null {
  const works = (program: Program) => [program.folder, ...program.files].some(path => isIn(path, folder))
  return listPrograms().find(program => !program.isOurs && works(program))?.name ?? null
}

/** A program of a container that sees the folder, something in it or what it lies in. Its tables can be read by everybody. */
export function findContainerWith(folder: string): Pick<Program, 'pid' | 'name'> | null {
  const ownTable = read(OWN_MOUNTS)
  const own = readMounts(ownTable)
  const around = own
    .filter(({ place }) => isIn(folder, place))
    .toSorted((one, other) => other.place.length - one.place.length)[0]
  if (!around) return null
  const rest = around.place === '/' ? folder : folder.slice(around.place.length)
  const placeOnDisk = (around.root === '/' ? '' : around.root) + rest
  const known = new Set(own.filter(({ device }) => device === around.device).map(({ root }) => root))
  const seen = new Set([ownTable])
  for (const pid of list('/proc').filter(name => /^\d+$/.test(name))) {
    const table = read(`/proc/${pid}/mountinfo`)
    if (!table || seen.has(table)) continue
    seen.add(table)
    const sees = readMounts(table).some(
      ({ device, root }) =>
        device === around.device && !known.has(root) && (isIn(root, placeOnDisk) || isIn(placeOnDisk, root)),
    )
    if (sees) return { pid: Number(pid), name: read(`/proc/${pid}/comm`).trim() }
  }
  return null
}

/** Whether a program has loaded a library from a folder, whose file may be closed by now. */
export const hasLibraryFrom = ({ pid }: Program, folder: string): boolean =>
  read(`/proc/${pid}/maps`).includes(` ${folder}/`)
