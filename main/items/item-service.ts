import * as completion from './completion.ts'
import * as creation from './creation.ts'
import * as filing from './filing.ts'
import { ItemCore, type ItemDeps } from './item-core.ts'
import * as ladder from './ladder.ts'
import { listChanges } from './list-changes.ts'
import * as properties from './properties.ts'
import * as reading from './reading.ts'
import * as revival from './revival.ts'
import { searchTasks } from './search-tasks.ts'
import * as sections from './sections.ts'
import * as text from './text.ts'
import * as timeboxes from './timeboxes.ts'
import * as trash from './trash.ts'

type Operation<Args extends unknown[], Result> = (core: ItemCore, ...args: Args) => Promise<Result>

/**
 * All operations on tasks and notes; each is a function in a module beside this one. One that writes runs in a
 * transaction, and compares the rows with what the caller last saw before it changes them.
 */
export class ItemService {
  private readonly core: ItemCore
  private readonly transaction: ItemDeps['transaction']

  constructor(deps: ItemDeps) {
    this.core = new ItemCore(deps)
    this.transaction = deps.transaction
  }

  readonly list = this.reads(reading.list)
  readonly get = this.reads(reading.get)
  readonly listRoom = this.reads(reading.listRoom)
  readonly listRoomNotes = this.reads(reading.listRoomNotes)
  readonly calendarTasks = this.reads(reading.calendarTasks)
  readonly listChanges = this.reads(listChanges)
  readonly searchTasks = this.reads(searchTasks)
  readonly taskTitles = this.reads(reading.taskTitles)
  readonly logCandidates = this.reads(reading.logCandidates)
  readonly listSections = this.reads(sections.listSections)
  readonly listTimeboxes = this.reads(timeboxes.listTimeboxes)
  readonly linkTarget = this.reads(text.linkTarget)
  readonly trashed = this.reads(trash.trashed)

  readonly create = this.writes(creation.create)
  readonly add = this.writes(creation.add)
  readonly rename = this.writes(filing.rename)
  readonly setKind = this.writes(filing.setKind)
  readonly assign = this.writes(filing.assign)

  readonly schedule = this.writes(ladder.schedule)
  readonly setDue = this.writes(ladder.setDue)
  readonly setHorizon = this.writes(ladder.setHorizon)
  readonly place = this.writes(ladder.place)
  readonly setTime = this.writes(ladder.setTime)
  readonly setRecur = this.writes(ladder.setRecur)
  readonly setDeadline = this.writes(properties.setDeadline)
  readonly setPriority = this.writes(properties.setPriority)
  readonly setNoteCategory = this.writes(properties.setNoteCategory)

  readonly toggle = this.writes(completion.toggle)
  readonly setStatus = this.writes(completion.setStatus)

  readonly createSection = this.writes(sections.createSection)
  readonly renameSection = this.writes(sections.renameSection)
  readonly removeSection = this.writes(sections.removeSection)
  readonly moveSection = this.writes(sections.moveSection)
  readonly setSection = this.writes(sections.setSection)
  readonly saveTimebox = this.writes(timeboxes.saveTimebox)
  readonly removeTimebox = this.writes(timeboxes.removeTimebox)

  readonly save = this.writes(text.save)
  readonly setBody = this.writes(text.setBody)
  readonly setText = this.writes(text.setText)
  readonly remove = this.writes(trash.remove)
  readonly restore = this.writes(trash.restore)
  readonly purge = this.writes(trash.purge)
  readonly purgeExpired = this.writes(trash.purgeExpired)
  readonly revive = this.writes(revival.revive)
  readonly extract = this.writes(revival.extract)

  private reads<Args extends unknown[], Result>(operation: Operation<Args, Result>) {
    return (...args: Args): Promise<Result> => operation(this.core, ...args)
  }

  private writes<Args extends unknown[], Result>(operation: Operation<Args, Result>) {
    return (...args: Args): Promise<Result> => this.transaction(() => operation(this.core, ...args))
  }
}
