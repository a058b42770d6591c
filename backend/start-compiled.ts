// Starts the backend with code that was compiled at an earlier start. Compiling takes longer than everything else until the first
// answer.
import { createHash } from 'node:crypto'
import { readFileSync, renameSync, writeFileSync } from 'node:fs'
import { Script } from 'node:vm'

const filename = `${__dirname}/backend.js`
const cacheFile = `${filename}.cache`
const text = readFileSync(filename)

const DIGEST_BYTES = 20
/**
 * Returns a hash of the program and its compiled form. V8 only compares the program's length, and doesn't notice damage. In both
 * cases, it would run wrong code.
 */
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
// The program contains only ASCII characters (see rolldown.config.mjs), so it can be read as Latin-1, which needs half the
// memory. It begins in the first line, so that the line numbers of errors are right.
const script = new Script(
  `(function (exports, require, module, __filename, __dirname) {${text.toString('latin1')}\n})`,
  { filename, cachedData },
)
script.runInThisContext()(exports, require, module, filename, __dirname)

/**
 * How long after the start the compiled code is stored. V8 compiles a function when it is first called. By then, most functions
 * that a start needs have been called.
 */
const WARM_MS = 10_000
/**
 * False for helper processes, such as that for git. They are started with an argument, and use only small parts of the program.
 */
const isMainProcess = process.argv.length < 3
if (isMainProcess && (!cachedData || script.cachedDataRejected))
  setTimeout(() => {
    const own = `${cacheFile}.${process.pid}`
    try {
      const cache = script.createCachedData()
      writeFileSync(own, Buffer.concat([digestOf(cache), cache]))
      renameSync(own, cacheFile)
    } catch {
      // The folder can't be written, so the program is compiled at each start.
    }
  }, WARM_MS).unref()
