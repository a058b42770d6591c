import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { isPathInside } from '@shared/paths.ts'
import { homeFolder } from '@system/places.ts'
import { askLsof, readEnvironment } from '@system/processes.ts'
import { OF_AGENTS } from '@system/runs.ts'
import { isShellName } from '@system/shells.ts'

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
  /** The folder on the device that can be seen at `place`. */
  root: string
  place: string
}
/** Decodes a path. Linux writes blanks and other special characters as octal numbers. */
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

/**
 * Finds another disk or folder that is mounted in a folder, or at the folder itself. Deleting the folder would delete files
 * somewhere else. Works only on Linux.
 */
export function findMount(folder: string): string | null {
  return readMounts(read(OWN_MOUNTS)).find(({ place }) => isIn(place, folder))?.place ?? null
}

export function findMountPoint(folder: string): string {
  const around = readMounts(read(OWN_MOUNTS)).filter(({ place }) => isIn(folder, place))
  return around.toSorted((one, other) => other.place.length - one.place.length)[0]?.place ?? folder
}

export interface Program {
  pid: number
  name: string
  folder: string
  /** The program's own file, and the files that it has open. */
  files: string[]
  /** True for Orvo's agents and what they have started. Whether these use a folder is found out in another way. */
  isOurs: boolean
  /** True for a shell that waits for a command. It needs no build output. */
  isWaiting: boolean
}
/** Matches the environment of git commands that only read, such as those of Orvo itself. */
const ONLY_LOOKS = /(^|\0)GIT_OPTIONAL_LOCKS=0/

function listOnLinux(): Program[] {
  return list('/proc').flatMap(pid => {
    const place = `/proc/${pid}`
    if (!/^\d+$/.test(pid) || Number(pid) === process.pid) return []
    const folder = readLink(`${place}/cwd`)
    const name = folder && read(`${place}/comm`).trim()
    if (!name) return []
    const isWaiting = isShellName(name) && !read(`${place}/task/${pid}/children`).trim()
    const environment = readEnvironment(Number(pid))
    if (ONLY_LOOKS.test(environment)) return []
    const open = list(`${place}/fd`).map(file => readLink(`${place}/fd/${file}`))
    const files = [readLink(`${place}/exe`), ...open].filter(path => path.startsWith('/'))
    return [{ pid: Number(pid), name, folder, files, isOurs: OF_AGENTS.test(environment), isWaiting }]
  })
}
/** Reads the output of `lsof -FpRcfn`. It has a line for each fact, and each program begins with its number. */
export function readOpenFiles(text: string): Program[] {
  const programs: (Program & { parent: number })[] = []
  let file = ''
  for (const line of text.split('\n')) {
    const [kind, value] = [line[0], line.slice(1)]
    const program = programs.at(-1)
    if (kind === 'p')
      programs.push({
        pid: Number(value),
        parent: 0,
        name: '',
        folder: '',
        files: [],
        isOurs: false,
        isWaiting: false,
      })
    else if (!program) continue
    else if (kind === 'R') program.parent = Number(value)
    else if (kind === 'c') program.name = value
    else if (kind === 'f') file = value
    else if (kind === 'n' && value.startsWith('/'))
      if (file === 'cwd') program.folder = value
      else program.files.push(value)
  }
  const parents = new Set(programs.map(({ parent }) => parent))
  return programs.map(({ parent: _, ...program }) => ({
    ...program,
    isWaiting: isShellName(program.name) && !parents.has(program.pid),
  }))
}
const LOOK_MS = 20_000
function askForOpenFiles(): Program[] | null {
  try {
    const args = ['-nPw', '-u', `${process.getuid?.() ?? ''}`, '-FpRcfn']
    return readOpenFiles(askLsof(args, LOOK_MS)).filter(({ pid }) => pid !== process.pid)
  } catch {
    return null
  }
}
/**
 * Lists the person's programs. Null on systems where they can't be listed. Programs that hide their folder, such as those that
 * keep keys, are left out: one of them always runs, and none of them builds anything.
 */
export function listPrograms(): Program[] | null {
  if (process.platform === 'linux') return listOnLinux()
  return process.platform === 'win32' ? null : askForOpenFiles()
}

interface ForeignMounts {
  pid: number
  name: string
  mounts: Mount[]
}
/** Lists what is mounted for programs in containers. Every user may read that. */
export function listForeignMounts(): ForeignMounts[] {
  const seen = new Set([read(OWN_MOUNTS)])
  return list('/proc').flatMap(pid => {
    const table = /^\d+$/.test(pid) ? read(`/proc/${pid}/mountinfo`) : ''
    if (!table || seen.has(table)) return []
    seen.add(table)
    return [{ pid: Number(pid), name: read(`/proc/${pid}/comm`).trim(), mounts: readMounts(table) }]
  })
}
/** Finds a program in a container that can see the folder, a part of it or a folder around it. */
export function findContainerWith(
  folder: string,
  foreign: readonly ForeignMounts[] = listForeignMounts(),
): Pick<Program, 'pid' | 'name'> | null {
  if (!foreign.length) return null
  const own = readMounts(read(OWN_MOUNTS))
  const placeOnDisk = (path: string) => {
    const around = own
      .filter(({ place }) => isIn(path, place))
      .toSorted((one, other) => other.place.length - one.place.length)[0]
    if (!around) return null
    const rest = around.place === '/' ? path : path.slice(around.place.length)
    return { device: around.device, path: (around.root === '/' ? '' : around.root) + rest }
  }
  const [wanted, home] = [placeOnDisk(folder), placeOnDisk(homeFolder())]
  if (!wanted) return null
  const known = new Set(own.filter(({ device }) => device === wanted.device).map(({ root }) => root))
  // Leaves out programs for which the whole disk is mounted. Services of the system and sandboxed applications see everything,
  // but don't work in the folder.
  const isEverything = (root: string) => home?.device === wanted.device && isIn(home.path, root)
  const found = foreign.find(({ mounts }) =>
    mounts.some(
      ({ device, root }) =>
        device === wanted.device &&
        !known.has(root) &&
        (isIn(root, wanted.path) || (isIn(wanted.path, root) && !isEverything(root))),
    ),
  )
  return found ? { pid: found.pid, name: found.name } : null
}

/** Tells if a program belongs to one of Orvo's agents. `lsof` doesn't show that. */
const isOfAgentOnMac = ({ pid }: Program) =>
  process.platform === 'darwin' && OF_AGENTS.test(readEnvironment(pid))
/** Finds a program or a container that runs in a folder, or has a file open there. Orvo's own agents don't count. */
export function findProgramIn(folder: string): string | null {
  const works = (program: Program) => [program.folder, ...program.files].some(path => isIn(path, folder))
  const found = (listPrograms() ?? []).filter(
    program => !program.isWaiting && works(program) && !program.isOurs && !isOfAgentOnMac(program),
  )
  // A shell is named only if it runs nothing else there: "bash" wouldn't tell that a command is at work.
  const named = found.find(({ name }) => !isShellName(name)) ?? found[0]
  return named?.name ?? findContainerWith(folder)?.name ?? null
}

const loaded = new WeakMap<Program, readonly string[]>()
function readLibraries(program: Program): readonly string[] {
  const known = loaded.get(program)
  if (known) return known
  const lines = read(`/proc/${program.pid}/maps`).split('\n')
  const paths = new Set(lines.flatMap(line => /^[^/]* (\/.*)$/.exec(line)?.[1] ?? []))
  const libraries = [...paths].map(path => Buffer.from(path, 'latin1').toString())
  loaded.set(program, libraries)
  return libraries
}
/** Tells if a program has loaded a library from a folder. The library's file needn't be open any more. */
export const hasLibraryFrom = (program: Program, folder: string): boolean =>
  readLibraries(program).some(path => path.startsWith(`${folder}/`))
