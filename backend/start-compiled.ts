// Runs the backend with V8's code cache from an earlier start. Compiling it takes longer than everything else until the first
// answer.
import { createHash } from 'node:crypto'
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { Script } from 'node:vm'

const filename = `${__dirname}/backend.js`
const cacheFile = `${filename}.cache`
const text = readFileSync(filename)

const DIGEST_BYTES = 20
/** V8 compares only the text's length with its cache, and doesn't notice a damaged cache. Either would run wrong code. */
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
// The build writes only ASCII (rolldown.config.mjs), which needs half the memory as a Latin-1 string. The text starts in the
// first line, so that line numbers in stack traces match the file.
const script = new Script(
  `(function (exports, require, module, __filename, __dirname) {${text.toString('latin1')}\n})`,
  { filename, cachedData },
)
script.runInThisContext()(exports, require, module, filename, __dirname)

/** V8 compiles functions at their first call. After this time most of those needed for a start have run. */
const WARM_MS = 10_000
/** The processes for git, disks and extensions have an argument, and use only small parts of the code. */
const isMainProcess = process.argv.length < 3
if (isMainProcess && (!cachedData || script.cachedDataRejected))
  setTimeout(() => {
    const own = `${cacheFile}.${process.pid}`
    try {
      const cache = script.createCachedData()
      writeFileSync(own, Buffer.concat([digestOf(cache), cache]))
      renameSync(own, cacheFile)
    } catch {
      // Without write access, each start compiles the code again.
    }
  }, WARM_MS).unref()
