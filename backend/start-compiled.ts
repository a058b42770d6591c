// Runs the backend with V8's code cache of an earlier start: to compile it takes longer than all else until its first answer.
import { createHash } from 'node:crypto'
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { Script } from 'node:vm'

const filename = `${__dirname}/backend.js`
const cacheFile = `${filename}.cache`
const text = readFileSync(filename)

const DIGEST_BYTES = 20
/** V8 compares only the length of a text with its cache, and doesn't notice a damaged one: both would run something else. */
const digestOf = (cache: Buffer) => createHash('sha1').update(text).update(cache).digest()

function readCache(): Buffer | undefined {
  try {
    const stored = readFileSync(cacheFile)
    const cache = stored.subarray(DIGEST_BYTES)
    return digestOf(cache).equals(stored.subarray(0, DIGEST_BYTES)) ? cache : undefined
  } catch {
    return undefined
  }
}

const cachedData = readCache()
// The build writes ASCII alone (rolldown.config.mjs), which takes half the memory in this form. The text begins in the first
// line, so that stacks name the lines of the file.
const script = new Script(
  `(function (exports, require, module, __filename, __dirname) {${text.toString('latin1')}\n})`,
  { filename, cachedData },
)
script.runInThisContext()(exports, require, module, filename, __dirname)

/** V8 compiles functions at their first call: by then most of those that a start needs have run. */
const WARM_MS = 10_000
/** The processes for git, disks and extensions have an argument, and use only small parts. */
const isMainProcess = process.argv.length < 3
if (isMainProcess && (!cachedData || script.cachedDataRejected))
  setTimeout(() => {
    const own = `${cacheFile}.${process.pid}`
    try {
      const cache = script.createCachedData()
      writeFileSync(own, Buffer.concat([digestOf(cache), cache]))
      renameSync(own, cacheFile)
    } catch {
      // Where the folder can't be written, each start compiles again.
    }
  }, WARM_MS).unref()
