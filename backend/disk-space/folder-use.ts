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

/** What is mounted in a folder, or is the folder itself: what lies there belongs to another place. Only Linux tells. */
export function findMount(folder: string): string | null {
  const places = read('/proc/self/mountinfo')
    .split('\n')
    .map(line => line.split(' ')[4] ?? '')
    // The system writes blanks and the like as three digits, in bytes.
    .map(text =>
      text.replace(/\\([0-7]{3})/g, (_, digits: string) => String.fromCharCode(parseInt(digits, 8))),
    )
    .map(text => Buffer.from(text, 'latin1').toString())
  return places.find(place => place && isPathInside(place, folder)) ?? null
}

/** What we and our agents run is asked elsewhere; a git without locks only looks. */
const OURS = /(^|\0)(ORVO_AGENT_RUN=|GIT_OPTIONAL_LOCKS=0)/
const SHELL = /^-?(ba|da|fi|k|z)?sh$/

/** A program that works in a folder, or has a file in it open. Only Linux tells. */
export function findProgramIn(folder: string): string | null {
  const isIn = (path: string) => path !== '' && isPathInside(path, folder)
  for (const pid of list('/proc')) {
    if (!/^\d+$/.test(pid) || Number(pid) === process.pid) continue
    const place = `/proc/${pid}`
    const isUser =
      isIn(readLink(`${place}/cwd`)) ||
      isIn(readLink(`${place}/exe`)) ||
      list(`${place}/fd`).some(file => isIn(readLink(`${place}/fd/${file}`)))
    if (!isUser || OURS.test(read(`${place}/environ`))) continue
    const name = read(`${place}/comm`).trim()
    // A shell that waits for a command loses nothing.
    const isIdle = SHELL.test(name) && !read(`${place}/task/${pid}/children`).trim()
    if (name && !isIdle) return name
  }
  return null
}
