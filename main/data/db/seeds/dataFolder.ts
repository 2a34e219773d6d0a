import { eq } from 'drizzle-orm'
import path from 'node:path'

import { application } from '../../../core/application'
import type { Db } from '../connection'
import { appStateTable } from '../schema'
import { SEED_KEY_PREFIX, type Seeder } from './SeedRunner'

/**
 * Some rows name what lies in the data folder by its whole path. They follow when the folder has moved, or came here
 * with a backup of another computer.
 */
export class DataFolderFollower implements Seeder {
  readonly name = 'dataFolder'
  readonly description = 'Keep the paths of notes and packages right when the data folder has moved'

  get version(): string {
    return application.getPath('app.userdata.data')
  }

  run: Seeder['run'] = (db) => {
    const key = eq(appStateTable.key, SEED_KEY_PREFIX + this.name)
    const before = db.select().from(appStateTable).where(key).get()?.value.version
    if (typeof before === 'string') followFolder(db, before, this.version)
  }
}

function followFolder({ $client }: Db, before: string, now: string): void {
  const isFromWindows = before.includes('\\')
  const toSlashes = (place: string) => (isFromWindows ? place.replaceAll('\\', '/') : place)
  const old = `${toSlashes(before)}/`
  $client.function('followed', (place) => {
    if (typeof place !== 'string' || !toSlashes(place).startsWith(old)) return place
    const moved = path.join(now, toSlashes(place).slice(old.length))
    // Notes are known by paths with slashes on every system.
    return place.includes('\\') ? moved : moved.replaceAll(path.sep, '/')
  })
  const follow = $client.transaction(() => {
    // What the new place is known for already stays.
    $client.exec(`
      UPDATE OR IGNORE note SET root_path = followed(root_path), path = followed(path);
      UPDATE OR IGNORE file_entry SET external_path = followed(external_path) WHERE origin = 'external';
      UPDATE mcp_server SET dxt_path = followed(dxt_path), logo_url = followed(logo_url);
      UPDATE preference SET value = json_quote(followed(value ->> '$')) WHERE key = 'feature.notes.path';`)
  })
  follow()
}
