/*
 * Loads medicine details in the background for callers that read them synchronously. A caller asks
 * with `request`, reads with `get`, and learns through `subscribe` and `version` that something
 * has arrived. Ids wait for a timed batch, while names go through a small pool of searches; an id
 * without details hands its remembered name to that pool. The exports at the end share one loader,
 * and so its caches and queues.
 */
import { isRecord } from '@common/is-record.ts'
import { Listeners } from '@common/listeners.ts'
import { signedInDoctorId } from './call'
import { fetchDrugDetails, searchDrugsAndLabs } from './medical-database'
import { fieldText, type OutsideRecord } from '@common/outside-data.ts'

const BATCH_WINDOW_MS = 50
const BATCH_SIZE = 50
const MAX_NAME_SEARCHES = 3

const plainName = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()

/**
 * The space at the end keeps "capsaicin" whole, and also a name that is nothing but "cream".
 */
const leadingForm =
  /^(tabs?|tablet|caps?|capsule|syp|syr|syrup|inj|injection|oint|ointment|drops?|cream|gel) /

/** "Tab Paracetamol 500" and "paracetamol-500" share a key. */
const nameKeyOf = (name: string) => plainName(name).replace(leadingForm, '')

function matchesKey(drug: OutsideRecord, key: string): boolean {
  const name = plainName(fieldText(drug.name))
  // An empty name is refused first, because every key starts with the empty string.
  return !!name && (name.startsWith(key) || key.startsWith(name) || name.split(' ')[0] === key.split(' ')[0])
}

/**
 * Looks up medicine details by id, in batches, and by name when an id has none. Results are cached for the
 * life of the page; failures are not, so the next request retries.
 */
export class DrugDetailsLoader {
  /** Null when the catalogue has nothing. */
  private readonly byId = new Map<string, OutsideRecord | null>()
  private readonly byName = new Map<string, OutsideRecord | null>()
  /**
   * Kept until the batch returns, when an id without details needs a name to search for.
   */
  private readonly nameOfId = new Map<string, string>()
  /** Queued or in flight. */
  private readonly openIds = new Set<string>()
  private readonly openNames = new Set<string>()
  private readonly idQueue: string[] = []
  private readonly nameQueue: string[] = []
  private flushScheduled = false
  private readonly arrived = new Listeners()
  private arrivals = 0

  readonly request = (id: string, name = ''): void => {
    if (id && name) this.nameOfId.set(id, name)
    // Null means that the catalogue had nothing for the id, while undefined means that no answer
    // is stored. A later call may thus still bring a name to search by.
    if (!id || this.byId.get(id) === null) return this.queueName(name)
    if (this.byId.has(id) || this.openIds.has(id)) return
    this.openIds.add(id)
    this.idQueue.push(id)
    this.scheduleFlush()
  }

  readonly get = (id: string, name = ''): OutsideRecord | null =>
    this.byId.get(id) ?? this.byName.get(nameKeyOf(name)) ?? null

  readonly subscribe = (listener: () => void) => this.arrived.add(listener)

  readonly version = () => this.arrivals

  private scheduleFlush(): void {
    if (this.flushScheduled || !this.idQueue.length) return
    this.flushScheduled = true
    setTimeout(() => void this.flush(), BATCH_WINDOW_MS)
  }

  private async flush(): Promise<void> {
    const ids = this.idQueue.splice(0, BATCH_SIZE)
    // Cleared before `scheduleFlush`, which would otherwise return at once and leave the rest of
    // the queue waiting. Ids that come in during the fetch get a timer too.
    this.flushScheduled = false
    this.scheduleFlush()
    const result = await fetchDrugDetails({ ids, docid: signedInDoctorId() })
    // Freed even after a failure, or `request` would ignore these ids from then on.
    for (const id of ids) this.openIds.delete(id)
    if (!result.ok) return
    const answered = new Map(Object.entries(result.data))
    for (const id of ids) {
      const details = answered.get(id)
      this.byId.set(id, isRecord(details) ? details : null)
      if (!isRecord(details)) this.queueName(this.nameOfId.get(id) ?? '')
    }
    // One notice for the whole batch, and none if it brought no details.
    if (ids.some((id) => this.byId.get(id))) this.notify()
  }

  private queueName(name: string): void {
    const key = nameKeyOf(name)
    if (!key || this.byName.has(key) || this.openNames.has(key)) return
    this.openNames.add(key)
    this.nameQueue.push(key)
    this.pump()
  }

  private pump(): void {
    // Open names less queued ones are the running searches: with 5 open and 2 queued, 3 run and
    // the loop stops.
    while (this.nameQueue.length && this.openNames.size - this.nameQueue.length < MAX_NAME_SEARCHES)
      void this.searchName(this.nameQueue.shift()!)
  }

  private async searchName(key: string): Promise<void> {
    const result = await searchDrugsAndLabs({ q: key, limit: 3, docid: signedInDoctorId() })
    this.openNames.delete(key)
    if (result.ok) {
      const match = result.data.drugs.find((drug) => matchesKey(drug, key))
      this.byName.set(key, match ?? null)
      if (match) this.notify()
    }
    // Runs after a failure too, since a finished search is what lets the next queued name start.
    this.pump()
  }

  private notify(): void {
    // Raised before listeners are called, so that they read the new version.
    this.arrivals++
    this.arrived.emit()
  }
}

const drugDetailsLoader = new DrugDetailsLoader()

/**
 * These work without their object because the members are arrow functions, which keep `this`.
 */
export const requestDrugDetails = drugDetailsLoader.request
export const getDrugDetails = drugDetailsLoader.get
export const subscribeDrugDetails = drugDetailsLoader.subscribe
export const drugDetailsVersion = drugDetailsLoader.version
