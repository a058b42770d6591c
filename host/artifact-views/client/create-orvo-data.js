// This file runs in the pages of artifacts, exactly as it is written here.

/** Client for the artifact's data, which the application serves. */
export default function createOrvoData(scope, createStream) {
  // Sent with every request. Events about written files name their `writer`, so a page can compare
  // ids to recognize its own changes.
  const clientId = scope.crypto.randomUUID()
  const ownHeaders = { 'X-Orvo-Api': '1', 'X-Orvo-Client': clientId }
  const listeners = new Set()
  let isStreaming = false

  async function request(path, { headers, ...options } = {}) {
    // A path with a leading slash addresses the artifact's own files; any other is a route of the
    // data API.
    const response = await scope.fetch(path.startsWith('/') ? path : `/_orvo/api/${path}`, {
      ...options,
      headers: { ...ownHeaders, ...headers },
      cache: 'no-store',
    })
    if (response.ok) return response
    // The body of an error may not be JSON. The message is then, for example, `HTTP 413`. `get`
    // relies on the `status` set below.
    const answer = await response.json().catch(() => null)
    throw Object.assign(new Error(answer?.error || `HTTP ${response.status}`), { status: response.status })
  }
  async function callJson(method, path, body) {
    const sent =
      body === undefined
        ? {}
        : { body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
    return (await request(path, { method, ...sent })).json()
  }

  function dispatch(event) {
    // Goes through a copy, so a listener added during this event first hears the next one.
    for (const listener of Array.from(listeners))
      try {
        listener(event)
      } catch (error) {
        scope.console.error('[orvo] listener failed', error)
      }
  }
  function onChange(listener) {
    listeners.add(listener)
    // The first listener starts the stream and later ones share it, so a late listener can't count
    // on a `hello`.
    if (!isStreaming) {
      isStreaming = true
      void createStream(scope, ownHeaders, dispatch)
    }
    return () => void listeners.delete(listener)
  }

  // Turns the short forms into objects: `orderBy: ['title', 'desc']` becomes `{ field: 'title',
  // direction: 'desc' }`, and a clause `[field, op, value]` an object with these keys. Clauses
  // that are already objects stay as they are, and options that aren't set are left out.
  function normalizeQuery({ after, limit, orderBy, where } = {}) {
    const query = {}
    if (where !== undefined)
      query.where = where.map(clause => {
        if (!Array.isArray(clause)) return clause
        const [field, op, value] = clause
        return { field, op, value }
      })
    if (typeof orderBy === 'string') query.orderBy = { field: orderBy }
    else if (Array.isArray(orderBy)) query.orderBy = { field: orderBy[0], direction: orderBy[1] }
    else if (orderBy !== undefined) query.orderBy = orderBy
    if (limit !== undefined) query.limit = limit
    if (after !== undefined) query.after = after
    return query
  }

  function collection(name) {
    // Encoding keeps a name with a slash in one segment: `to/dos` becomes `to%2Fdos`.
    const path = `collections/${encodeURIComponent(name)}`
    const docPath = id => `${path}/docs/${encodeURIComponent(id)}`
    const query = input => callJson('POST', `${path}/query`, normalizeQuery(input))
    /** Reads all pages of the results, unless the query has a limit itself. */
    async function queryAll(input = {}) {
      const docs = []
      let after = input.after
      do {
        const page = await query({ ...input, after })
        docs.push(...page.docs)
        // The last page has `next: null`. It must become undefined, since the loop would go on
        // with null.
        after = page.next ?? undefined
      } while (after !== undefined && input.limit === undefined)
      return docs
    }
    return {
      add: data => callJson('POST', `${path}/docs`, data),
      set: (id, data) => callJson('PUT', docPath(id), data),
      update: (id, patch) => callJson('PATCH', docPath(id), patch),
      async delete(id) {
        await callJson('DELETE', docPath(id))
      },
      async get(id) {
        try {
          return await callJson('GET', docPath(id))
        } catch (error) {
          // A missing document is a normal answer here, but other failures still reach the caller.
          if (error.status === 404) return null
          throw error
        }
      },
      list: ({ after, limit } = {}) => query({ after, limit }),
      query,
      async clear() {
        await callJson('DELETE', path)
      },
      async drop() {
        // `batch` is defined further down, which works because this runs only after the whole
        // client is built.
        await batch([{ op: 'drop', collection: name }])
      },
      /** Calls back with the documents now and after every change. */
      subscribe(callback, input) {
        let isActive = true
        let isScheduled = false
        let newest = 0
        async function refetch() {
          // Queries can finish out of order. If the second ends before the first, the first finds
          // `newest` at 2 instead of its own 1, and its result is dropped.
          const own = ++newest
          try {
            const docs = await queryAll(input)
            if (isActive && own === newest) callback(docs)
          } catch (error) {
            if (isActive) scope.console.error('[orvo] live query failed', error)
          }
        }
        function schedule() {
          if (isScheduled) return
          isScheduled = true
          // Several events handled in the same turn lead to one query. The flag is cleared before
          // the query starts, so a change during the query causes another.
          scope.queueMicrotask(() => {
            isScheduled = false
            if (isActive) void refetch()
          })
        }
        const remove = onChange(event => {
          // `hello` counts as a change, because data may have changed before the stream was open.
          // Events carry the plain name, so it is compared without encoding.
          if (event.type === 'hello' || (event.type === 'data' && event.collection === name)) schedule()
        })
        // Doesn't wait for the stream, so the first documents come even if it is slow to open.
        schedule()
        return () => {
          isActive = false
          remove()
        }
      },
    }
  }
  const batch = ops => callJson('POST', 'batch', { ops })

  // Encodes the segments but keeps the slashes between them: `a b/c.txt` becomes `a%20b/c.txt`.
  const encodePath = path => path.split('/').map(encodeURIComponent).join('/')
  // Only an undefined revision leaves the write unconditional; 0 is sent as a condition too.
  const ifMatch = ({ ifRevision } = {}) =>
    ifRevision === undefined ? {} : { headers: { 'If-Match': String(ifRevision) } }
  const isBytes = value =>
    value instanceof scope.Blob || value instanceof scope.ArrayBuffer || scope.ArrayBuffer.isView(value)
  const files = {
    list: () => callJson('GET', 'files'),
    async read(path, as = 'text') {
      const response = await request(`/${encodePath(path)}`)
      if (as === 'json') return response.json()
      return as === 'blob' ? response.blob() : response.text()
    },
    async write(path, content, options) {
      // Text and bytes are sent unchanged, anything else as JSON. A string is therefore stored
      // without quotes.
      const body = typeof content === 'string' || isBytes(content) ? content : JSON.stringify(content)
      const answer = await request(`files/${encodePath(path)}`, { method: 'PUT', body, ...ifMatch(options) })
      return answer.json()
    },
    async remove(path, options) {
      const answer = await request(`files/${encodePath(path)}`, { method: 'DELETE', ...ifMatch(options) })
      return answer.json()
    },
    onChange: callback =>
      onChange(event => {
        if (event.type !== 'files') return
        const { paths, revision, writer } = event
        callback({ revision, paths, writer })
      }),
  }

  return { collection, batch, files, onChange, clientId }
}
