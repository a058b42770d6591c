/**
 * Explains in one constant text how to write an artifact: its pages, its look, its stored data and
 * its files. The part about data has to agree with the code that stores it. The operations in the
 * batch example are the ones that a write accepts, the fields of a returned document are those
 * built from a stored row, and an update replaces whole top-level fields, so a nested object has
 * to be given in full. The text is a template literal, so a backtick or a dollar sign followed by
 * a brace has to be escaped when examples are added.
 */
export const ARTIFACT_GUIDE = `An artifact is a small web site that the person keeps in their library: index.html and the files that it names.

- There is no build step and no server. Write plain HTML, CSS and JavaScript modules; name your own files by relative addresses. A page may load from another site only after the person has allowed that site, so bring along what you can.
- It is shown in a pane that may be narrow or wide, light or dark: use a fluid layout, <meta name="color-scheme" content="light dark"> and prefers-color-scheme.
- Links to other sites open in a browser pane when the person clicks them. The page itself can't leave its artifact.
- Keep what the person enters in the artifact's data, never in localStorage: then it survives, other panes follow it, and you can read it too.

Data, in a module script:

  import { collection, batch, files, onChange, clientId } from '/_orvo/data.js'
  const todos = collection('todos')
  const doc = await todos.add({ text: 'Milk', done: false })   // { id, data, createdAtMs, updatedAtMs, updatedBy }
  await todos.set('first', { text: 'Bread' })                  // a document under an id of your own
  await todos.update(doc.id, { done: true })                   // changes the named fields
  await todos.delete(doc.id)
  await todos.get('first')                                     // null when it isn't there
  const { docs, next } = await todos.query({ where: [['done', '==', false]], orderBy: ['text', 'asc'], limit: 50, after })
  const stop = todos.subscribe(docs => render(docs), { orderBy: 'text' })   // now, and after every change by anybody
  await todos.clear()                                          // its documents; drop() removes the collection
  await batch([{ op: 'set', collection: 'todos', id: 'a', data: {} }, { op: 'delete', collection: 'todos', id: 'b' }])

Documents come in the order in which they were added unless you name another. Operators of "where": == != < <= > >= in. Fields are keys of the data ("address.city" for inner ones), "id", "createdAtMs" or "updatedAtMs".

Files, for larger things: files.list(), files.read(path, 'text' | 'json' | 'blob'), files.write(path, content, { ifRevision }), files.remove(path), files.onChange(callback).

Change an artifact with artifact_update: its panes load anew, and its data stays. Look at the result with artifact_open or artifact_screenshot.`
