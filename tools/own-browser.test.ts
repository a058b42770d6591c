/*
 * Runs the real `own-browser.mjs` as a child process against a local HTTP server that plays the
 * download service. A preloaded module sends the child's requests to that server and makes it
 * believe in another system, while a temporary home folder receives what it stores. The variables
 * `newest` and `arriving` steer what the server offers and how much of it arrives, so a test sets
 * them before it calls `fetchBrowser`. Results are read from the exit code, the output and the
 * files in that home folder.
 */
import { spawn } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join, relative } from 'node:path'
import { crc32 } from 'node:zlib'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { findBrowser } from '@system/browsers.mjs'

/** An archive with a single program, as the makers of the browser have it: for each system below another folder. */
function pack(name: string, text: string): Buffer {
  const [path, data] = [Buffer.from(name), Buffer.from(text)]
  // These 26 bytes have the same layout in the entry's own header and in the directory at the end,
  // so both use them. Method and flags stay 0: the data is stored uncompressed, which is why both
  // sizes are equal.
  const head = Buffer.alloc(26)
  head.writeUInt16LE(10, 0)
  head.writeUInt32LE(crc32(data), 10)
  head.writeUInt32LE(data.length, 14)
  head.writeUInt32LE(data.length, 18)
  head.writeUInt16LE(path.length, 22)
  const entry = Buffer.concat([Buffer.from('PK\x03\x04'), head, path, data])
  const rights = Buffer.alloc(14)
  // Mode 0755 of a regular file belongs in the upper 16 bits. It is multiplied because `<<` would
  // give a negative number here, which `writeUInt32LE` rejects.
  rights.writeUInt32LE(0o100755 * 0x10000, 6)
  // The higher byte says that the rights are those of Unix.
  const list = Buffer.concat([Buffer.from('PK\x01\x02\x14\x03'), head, rights, path])
  const end = Buffer.alloc(18)
  end.writeUInt16LE(1, 4)
  end.writeUInt16LE(1, 6)
  end.writeUInt32LE(list.length, 8)
  // The directory starts right after the single entry, so the entry's length is its offset.
  end.writeUInt32LE(entry.length, 12)
  return Buffer.concat([entry, list, Buffer.from('PK\x05\x06'), end])
}

const SYSTEMS = {
  linux: { arch: 'x64', place: 'linux64', program: 'chrome', data: '.config' },
  darwin: {
    arch: 'arm64',
    place: 'mac-arm64',
    program: 'Google Chrome for Testing.app/Contents/MacOS/Google Chrome for Testing',
    data: 'Library/Application Support',
  },
  win32: { arch: 'x64', place: 'win64', program: 'chrome.exe', data: 'AppData/Roaming' },
} as const

let home: string
let newest: string
/** How many bytes of an archive arrive before the connection breaks off. */
let arriving: number
const server = createServer((request, response) => {
  // `\2` demands the same system in the folder and the file name. Any other address leaves
  // `version` and `place` undefined and ends in the 404 below, as does a version other than
  // `newest`.
  const [, version, place] =
    /^\/chrome-for-testing-public\/([\d.]+)\/([\w-]+)\/chrome-\2\.zip$/.exec(request.url!) ?? []
  const system = Object.values(SYSTEMS).find(known => known.place === place)
  if (request.url === '/chrome-for-testing/last-known-good-versions.json')
    response.end(
      JSON.stringify({ channels: { Stable: { version: newest }, Beta: { version: '999.0.0.1' } } }),
    )
  else if (system && version === newest) {
    // The packed program is a shell script that hands over to the browser installed here, so the
    // tool can really start what it has unpacked, whichever system is imitated.
    const archive = pack(
      `chrome-${place}/${system.program}`,
      `#!/bin/sh\nexec '${findBrowser().path}' "$@"\n`,
    )
    response.writeHead(200, { 'content-length': archive.length })
    // The header promises the full length, so cutting the connection after `arriving` bytes leaves
    // the download incomplete. With `Infinity`, `subarray` gives the whole archive.
    response.write(archive.subarray(0, arriving), () => arriving < archive.length && response.destroy())
    if (arriving >= archive.length) response.end()
  } else response.writeHead(404).end()
})

/** Has all requests go to the test's own server, and the program believe in another system. */
const imitate = (name: keyof typeof SYSTEMS) => `
  import http from 'node:http'
  import https from 'node:https'
  import os from 'node:os'
  import { syncBuiltinESMExports } from 'node:module'
  https.request = ({ path }, answer) =>
    http.request({ path, host: '127.0.0.1', port: ${(server.address() as AddressInfo).port} }, answer)
  os.platform = () => '${name}'
  os.arch = () => '${SYSTEMS[name].arch}'
  Object.defineProperty(process, 'platform', { value: '${name}' })
  syncBuiltinESMExports()`

/** `used`: the browser of an open Orvo, below its data folder. */
function fetchBrowser(
  name: keyof typeof SYSTEMS = 'linux',
  used = '',
): Promise<{ code: number | null; said: string }> {
  // `--import` runs this module before the tool. Its text contains the server's port, so the
  // server must be listening by now.
  const preload = join(home, 'preload.mjs')
  writeFileSync(preload, imitate(name))
  const tool = join(import.meta.dirname, 'own-browser.mjs')
  const args = used ? [join(home, SYSTEMS[name].data, 'Orvo', used)] : []
  const child = spawn(process.execPath, ['--import', preload, tool, ...args], {
    env: { ...process.env, HOME: home, APPDATA: join(home, SYSTEMS.win32.data) },
  })
  let said = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', chunk => (said += chunk))
  // `close` comes after both output streams have ended, so `said` is complete, which `exit`
  // wouldn't ensure.
  return new Promise(resolve => child.on('close', code => resolve({ code, said })))
}
/**
 * The file holds the path of the chosen browser; it is returned relative to the data folder, or as
 * null before any choice.
 */
const readChosen = (name: keyof typeof SYSTEMS = 'linux') => {
  const file = join(home, SYSTEMS[name].data, 'Orvo', 'chosen-browser')
  return existsSync(file) ? relative(dirname(file), readFileSync(file, 'utf8')) : null
}

describe.runIf(process.platform === 'linux')('the browser that Orvo fetches for itself', () => {
  beforeEach(async () => {
    home = mkdtempSync(join(tmpdir(), 'orvo-own-'))
    newest = '150.0.7871.100'
    arriving = Infinity
    // Port 0 lets the system pick a free one.
    await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  })
  afterEach(async () => {
    await new Promise(resolve => server.close(resolve))
    rmSync(home, { recursive: true, force: true })
  })

  test.each(Object.keys(SYSTEMS) as (keyof typeof SYSTEMS)[])(
    'is found, unpacked and tried on %s',
    async name => {
      expect(await fetchBrowser(name)).toMatchObject({ code: 0 })
      const { place, program } = SYSTEMS[name]
      // The folder of the installed browser uses other names for the systems than the download
      // does: `mac_arm` holds what came from `mac-arm64`.
      const folder = { linux: 'linux', darwin: 'mac_arm', win32: 'win64' }[name]
      expect(readChosen(name)).toBe(`own-browser/chrome/${folder}-${newest}/chrome-${place}/${program}`)
    },
  )

  test('stays when the download of a newer one breaks off, and for as long as Orvo is open', async () => {
    await fetchBrowser()
    const first = readChosen()
    newest = '151.0.1.2'
    // Less than the archive's headers and names alone take up, so the download can't be complete.
    arriving = 90
    const broken = await fetchBrowser()
    expect(broken).toMatchObject({ code: 1, said: expect.stringContaining('broke off') })
    expect(readChosen()).toBe(first)
    arriving = Infinity
    await fetchBrowser()
    expect(readChosen()).toContain('linux-151.0.1.2')
    const kept = () => readdirSync(join(home, '.config/Orvo/own-browser/chrome'))
    // The tool cleans up before it installs, when 150 was still the choice, so the old browser
    // stays beside the new one.
    expect(kept()).toEqual(['linux-150.0.7871.100', 'linux-151.0.1.2'])
    newest = '152.0.1.2'
    // Now 151 is the choice and 150 is named as that of an open Orvo, so both survive.
    await fetchBrowser('linux', first!)
    expect(kept()).toEqual(['linux-150.0.7871.100', 'linux-151.0.1.2', 'linux-152.0.1.2'])
    newest = '153.0.1.2'
    await fetchBrowser()
    // Nobody names 150 any more and the choice was 152, so 150 and 151 are deleted.
    expect(kept()).toEqual(['linux-152.0.1.2', 'linux-153.0.1.2'])
  })
})
