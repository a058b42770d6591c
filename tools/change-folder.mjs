// Installing and building replace files in this folder. Two such commands at once would leave a mix of files, and an open window
// could no longer load its remaining ones.
import { mkdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { giveUp, readIfThere, root } from './root.mjs'

/**
 * Whether Orvo runs from this folder. The host writes its address to a file, which remains after a crash, so the address must
 * also respond.
 */
function isOrvoOpen(dist) {
  const address = readIfThere(join(dist, 'app', 'open-at'))
  return new Promise(resolve => {
    if (!address) return resolve(false)
    const socket = connect(address, () => {
      socket.destroy()
      resolve(true)
    })
    socket.on('error', () => resolve(false))
  })
}

function isProcess(pid) {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return error.code === 'EPERM'
  }
}

/**
 * Names a process by its id and, on Linux, its start. In a container, where ids begin at 1, a command often has the id that the
 * killed one before it had.
 */
const nameProcess = pid =>
  `${pid} ${readIfThere(`/proc/${pid}/stat`).split(') ').at(-1).split(' ')[19] ?? ''}`
/** Whether the lock's process still runs. The file is empty for a moment, until that process has written its name. */
function isHeld(file) {
  const name = readIfThere(file)
  const pid = Number.parseInt(name)
  return name === '' || (isProcess(pid) && nameProcess(pid) === name)
}

/** Whether the file is older than the computer's last start, after which other processes have the same ids. */
const isOfEarlierBoot = file =>
  (statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Infinity) < Date.now() - uptime() * 1000

/** Waits for the lock file. It names its process, so that the lock of a killed process can be removed. */
async function lock(file) {
  for (let hasTold = false; ; await delay(200)) {
    try {
      writeFileSync(file, nameProcess(process.pid), { flag: 'wx' })
      return
    } catch (error) {
      if (error.code !== 'EEXIST') {
        // On a full disk, an empty file is left, for which the next command would wait forever.
        rmSync(file, { force: true })
        throw error
      }
    }
    if (isOfEarlierBoot(file) || !isHeld(file)) rmSync(file, { force: true })
    else if (!hasTold) console.log('Another command installs or builds here; waiting for it …')
    hasTold = true
  }
}

async function changeAlone(isDone, change, dist) {
  mkdirSync(dist, { recursive: true })
  const file = join(dist, '.changing')
  await lock(file)
  const unlock = () => rmSync(file, { force: true })
  // `giveUp` exits without running `finally`.
  process.once('exit', unlock)
  try {
    if (isDone()) return
    if (await isOrvoOpen(dist))
      giveUp('Orvo is open, and this would replace its files. Close it, then run the same command again.')
    await change()
  } finally {
    process.off('exit', unlock)
    unlock()
  }
}

const UNWRITABLE = ['EACCES', 'EPERM', 'EROFS', 'ENOSPC', 'EDQUOT']

/** Calls `change` unless `isDone`. Checked again after waiting, as another command may have done the work. */
export async function changeFolder(isDone, change, dist = join(root, 'dist')) {
  if (isDone()) return
  // Vite and its plugins write paths into code and addresses as they are, which such a character would end.
  const [character] = /["'#?]/.exec(root) ?? []
  if (character)
    giveUp(
      `Orvo can't be built in a folder whose path contains ${character}: ${root}\nRename or move it, then run the same command again.`,
    )
  try {
    await changeAlone(isDone, change, dist)
  } catch (error) {
    if (!UNWRITABLE.includes(error.code)) throw error
    giveUp(
      `Orvo can't write into its own folder: ${error.message}\nMake sure that everything in it is yours, not root's, and that the disk has free space. Then run the same command again.`,
    )
  }
}
