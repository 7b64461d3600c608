import { openMemoryDb } from '../../main/memory/db/open.ts'
import { generatedLibrary } from '../support/generated-meetings.ts'
import { openTestMemory } from '../support/memory.ts'

// Indexes a generated library into the database that it is given, saying so at each meeting; the test kills it.

const [path, count] = process.argv.slice(2)
const library = generatedLibrary(Number(count), 30)
const { db, runJobs } = await openTestMemory({
  db: openMemoryDb(path!),
  meetings: {
    list: library.list,
    get(id) {
      console.log(id)
      return library.get(id)
    },
  },
})
do await runJobs()
while (
  // the embeddings, which this model hasn't, are asked for again and again
  db.scalar(
    `SELECT COUNT(*) FROM jobs WHERE kind IN ('reconcile', 'index') AND key <> 'reconcile:embeddings'`,
  )
)
db.close()
