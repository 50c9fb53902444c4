import { queryOptions, useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCY_KEYS, type AgencyKey } from '../../../common/agencies/agencies';
import { MASKED_SENTINEL, SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { type Answer, callServer, describeServerError } from '../client/api';
import { onServerEventsResumed, subscribeServerEvents } from '../client/event-bus';
import { flushPendingSettingWrites, registerPendingSettingFlush } from '../client/pending-writes';
import { pageQueryClient } from '../client/query-client';
import { readStoredRecord, writeStored } from '../shell/page-storage';
import { notify } from '../shell/toast';

/** Setting key to text, as the server answers it: stored credentials are masked. */
export type SettingsMap = Record<string, string>;

/** Holds the last map that the server sent, so that the next start knows its language at once. */
export const SETTINGS_CACHE_KEY = 'microstock:settings-cache';

/** What the server shows in place of a stored credential. */
export const SECRET_MASK = MASKED_SENTINEL;

const FRESH_MS = 60_000;
const NO_SETTINGS: SettingsMap = {};

export interface Settings {
  settings: SettingsMap;
  isLoading: boolean;
  /** Shows the value at once and settles when the server's own map is back. */
  updateSetting: (key: string, value: string) => Promise<void>;
}

export function useSettings(): Settings {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const { data, isLoading } = useQuery(settingsQuery);

  const updateSetting = useCallback(
    async (key: string, value: string) => {
      if (containsSecretMask(value) || isOnlyMask(value)) return;
      queryClient.setQueryData<SettingsMap>(settingsQuery.queryKey, (map) => ({ ...map, [key]: value }));
      const { ok, body } = await writeInOrder(key, value).catch((error) => ({ ok: false, body: error }));
      if (!ok) notify.error(describeServerError(body, t));
      await queryClient.invalidateQueries({ queryKey: settingsQuery.queryKey });
    },
    [queryClient, t],
  );

  return { settings: data ?? NO_SETTINGS, isLoading, updateSetting };
}

const DEFAULTS: Readonly<Record<string, string>> = SETTINGS_DEFAULTS;

/** An empty text that somebody stored is a value. A key without a default, as of a login, reads as empty. */
export function settingOrDefault(settings: SettingsMap, key: string): string {
  return settings[key] ?? DEFAULTS[key] ?? '';
}

export const settingsQuery = queryOptions({
  queryKey: ['settings'],
  queryFn: async ({ signal }): Promise<SettingsMap> => {
    const map = await fetchSettings(signal);
    writeStored(SETTINGS_CACHE_KEY, JSON.stringify(map));
    return { ...map, ...valuesOnTheirWay() };
  },
  staleTime: FRESH_MS,
  initialData: readCachedSettings,
  // The cache is good enough to show, but the first reader asks the server all the same.
  initialDataUpdatedAt: 0,
});

async function fetchSettings(signal?: AbortSignal): Promise<SettingsMap> {
  const { ok, body } = await callServer<SettingsMap>('/api/settings', { signal });
  if (!ok || !body) throw new Error('Failed to fetch settings');
  return body;
}

function putSetting(key: string, value: string): Promise<Answer> {
  return callServer(`/api/settings/${encodeURIComponent(key)}`, { method: 'PUT', body: { value } });
}

export function readCachedSettings(): SettingsMap | undefined {
  return readStoredRecord(SETTINGS_CACHE_KEY) as SettingsMap | undefined;
}

function containsSecretMask(value: string): boolean {
  return value.includes(SECRET_MASK);
}

const BULLET = SECRET_MASK.charAt(0);

/** Nothing but bullets: the mask, whole or with a few of them deleted. Nobody typed a new secret. */
export function isOnlyMask(text: string): boolean {
  return text !== '' && stripSecretMask(text) === '';
}

/** What was typed into a field that showed the mask, wherever in it the typing began. */
export function stripSecretMask(text: string): string {
  return text.replaceAll(BULLET, '');
}

interface Write {
  value: string;
  answered: Promise<unknown>;
}

/** The newest write of each key that the server has not answered. */
const writes = new Map<string, Write>();

// Who waits for what was typed also waits for the switch or the list that was changed a moment ago.
registerPendingSettingFlush(() => Promise.all([...writes.values()].map(({ answered }) => answered)));

/** Two quick writes of one setting could overtake each other on the way, and the older one would stay. */
async function writeInOrder(key: string, value: string): Promise<Answer> {
  const earlier = writes.get(key)?.answered;
  const answer = earlier ? earlier.then(() => putSetting(key, value)) : putSetting(key, value);
  const write: Write = { value, answered: answer.catch(() => {}) };
  writes.set(key, write);
  try {
    return await answer;
  } finally {
    if (writes.get(key) === write) writes.delete(key);
  }
}

/** A map fetched between a change and its answer must not switch the control back for a moment. */
function valuesOnTheirWay(): SettingsMap {
  return Object.fromEntries([...writes].map(([key, { value }]) => [key, value]));
}

export type AgencySwitches = Record<AgencyKey, boolean>;

const DEFAULT_AGENCY_ENABLED: AgencySwitches = { adobe: true, shutter: true, getty: true };

interface AgencyEnabled extends AgencySwitches {
  isEnabled: (key: AgencyKey) => boolean;
  enabledList: AgencyKey[];
  enabledSet: Set<AgencyKey>;
  setEnabled: (key: AgencyKey, on: boolean) => Promise<void>;
  isLoading: boolean;
}

const agencyEnabledQuery = queryOptions({
  queryKey: ['agency-enabled'],
  queryFn: async ({ signal }): Promise<AgencySwitches> => {
    const switches = await fetchAgencyEnabled(signal);
    const changing = AGENCY_KEYS.filter((key) => writes.has(`${key}_enabled`));
    return {
      ...switches,
      ...Object.fromEntries(changing.map((key) => [key, writes.get(`${key}_enabled`)?.value === 'true'])),
    };
  },
  staleTime: FRESH_MS,
  initialData: DEFAULT_AGENCY_ENABLED,
  // An assumption, not an answer: an agency that is switched off must not show as on for a minute.
  initialDataUpdatedAt: 0,
});

export function useAgencyEnabled(): AgencyEnabled {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const { data: switches, isLoading } = useQuery(agencyEnabledQuery);

  const setEnabled = useCallback(
    async (key: AgencyKey, on: boolean) => {
      const { queryKey } = agencyEnabledQuery;
      queryClient.setQueryData(queryKey, (map) => ({ ...(map ?? DEFAULT_AGENCY_ENABLED), [key]: on }));
      const { ok, body } = await putAgencyEnabled(key, on).catch((error) => ({ ok: false, body: error }));
      if (!ok) {
        // Without the server no list comes to put it right, and an agency shown as off would still get its files.
        queryClient.setQueryData(queryKey, (map) => map && { ...map, [key]: !on });
        notify.error(describeServerError(body, t));
      }
      await queryClient.invalidateQueries({ queryKey });
    },
    [queryClient, t],
  );

  return useMemo(() => {
    const enabledList = enabledAgencyList(switches);
    return {
      ...switches,
      isEnabled: (key) => switches[key],
      enabledList,
      enabledSet: new Set(enabledList),
      setEnabled,
      isLoading,
    };
  }, [switches, setEnabled, isLoading]);
}

/**
 * The server tells of what another page has changed, and when the credentials could be opened after all. After a restart
 * they may be locked again.
 */
export function useSettingNews(): void {
  const queryClient = useQueryClient();
  useEffect(() => {
    const reread = () => {
      for (const { queryKey } of [settingsQuery, agencyEnabledQuery])
        void queryClient.invalidateQueries({ queryKey });
    };
    const waysOut = [
      subscribeServerEvents('status', ({ type }) => type === 'settings:changed' && reread()),
      onServerEventsResumed(reread),
    ];
    return () => {
      for (const leave of waysOut) leave();
    };
  }, [queryClient]);
}

export interface FreshSettings {
  settings: SettingsMap;
  switches: AgencySwitches;
}

/** What holds now, for decisions that cannot be taken back; the page's own copies may be days old. May reject. */
export async function readSettingsAfresh(): Promise<FreshSettings> {
  await flushPendingSettingWrites();
  const [stored, switches] = await Promise.all([fetchSettings(), fetchAgencyEnabled()]);
  const settings = { ...stored, ...valuesOnTheirWay() };
  pageQueryClient()?.setQueryData(settingsQuery.queryKey, settings);
  pageQueryClient()?.setQueryData(agencyEnabledQuery.queryKey, switches);
  return { settings, switches };
}

function enabledAgencyList(switches: AgencySwitches): AgencyKey[] {
  return AGENCY_KEYS.filter((key) => switches[key]);
}

async function fetchAgencyEnabled(signal?: AbortSignal): Promise<AgencySwitches> {
  const { ok, body } = await callServer<AgencySwitches>('/api/settings/agency-enabled', { signal });
  if (!ok || !body) throw new Error('Failed to fetch agency-enabled state');
  return body;
}

function putAgencyEnabled(key: AgencyKey, on: boolean): Promise<Answer> {
  return writeInOrder(`${key}_enabled`, String(on));
}
