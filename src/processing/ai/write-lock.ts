import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { EnrichedFile } from '../../../common/library/records';
import { normalizePath } from '../../../common/paths';
import { activeAiTaskPaths, isFileInAiWork } from '../../lib/agencies/work-scope';
import { allTasks } from '../tasks/task-store';

/* The editor of a file is locked from the moment AI is asked for until its result has been read back. */

const AI_LOCK_HANDOFF_TIMEOUT_MS = 10_000;
const AI_LOCK_SETTLE_TIMEOUT_MS = 5000;

type AiLockReason = 'pending' | 'ownRun' | 'inFlight' | 'settling';
export type AiLockPhase = 'writing' | 'waiting';

interface AiWriteLock {
  reason: AiLockReason | null;
  locked: boolean;
  phase: AiLockPhase | null;
  showStopHint: boolean;
  /** `start` resolves to the paths that it queued. */
  runUnderLock: (start: () => Promise<string[]>) => Promise<string[]>;
}

export interface AiWriteLockInputs {
  file: Pick<EnrichedFile, 'path' | 'processingState'>;
  activePaths?: ReadonlySet<string>;
  /** AI work on the file begins that the editor did not ask for. */
  onOutsideEngage: () => void;
}

interface LockState {
  path: string;
  /** The editor's own start: being made, queued but not yet among the tasks, or seen there. */
  run: { start: symbol; stage: 'pending' | 'handoff' | 'seen' } | null;
  wasActive: boolean;
  /** Stands for the read of the result. */
  settling: symbol | null;
}

const lockedPaths = new Set<string>();

/** Whether a write of the file could cross the AI's, also when no editor shows it. */
export function isAiWriting(path: string): boolean {
  return lockedPaths.has(path) || activeAiTaskPaths(allTasks()).has(normalizePath(path));
}

export function useAiWriteLock({ file, activePaths, onOutsideEngage }: AiWriteLockInputs): AiWriteLock {
  const { path } = file;
  const queryClient = useQueryClient();
  const inWork = isFileInAiWork(file);
  const [stored, setState] = useState<LockState>({ path, run: null, wasActive: false, settling: null });
  // While rendering, so that the fields are not open for one frame between two reasons.
  const state = observe(stored, path, inWork, activePaths?.has(normalizePath(path)) ?? false);
  if (state !== stored) setState(state);
  const { run, settling } = state;
  const reason = reasonOf(state, inWork);
  const locked = reason !== null;

  useEffect(() => {
    if (run?.stage !== 'handoff') return;
    const giveUp = () => setState((now) => (now.run === run ? { ...now, run: null } : now));
    const timer = setTimeout(giveUp, AI_LOCK_HANDOFF_TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [run]);

  useEffect(() => {
    if (!settling) return;
    const end = () => setState((now) => (now.settling === settling ? { ...now, settling: null } : now));
    const timer = setTimeout(end, AI_LOCK_SETTLE_TIMEOUT_MS);
    queryClient.invalidateQueries({ queryKey: ['metadata', path] }).then(end, end);
    return () => clearTimeout(timer);
  }, [queryClient, path, settling]);

  useEffect(() => {
    if (!locked) return;
    lockedPaths.add(path);
    return () => void lockedPaths.delete(path);
  }, [path, locked]);

  const before = useRef({ path, reason });
  const engage = useEffectEvent(onOutsideEngage);
  useEffect(() => {
    if (before.current.path === path && !before.current.reason && reason === 'inFlight') engage();
    before.current = { path, reason };
  }, [path, reason]);

  const runUnderLock = async (work: () => Promise<string[]>) => {
    const start = Symbol();
    setState((now) => ({ ...now, run: { start, stage: 'pending' } }));
    const queued = await work().catch((): string[] => []);
    const isQueued = queued.some((other) => normalizePath(other) === normalizePath(path));
    setState((now) =>
      now.run?.start === start && now.run.stage === 'pending'
        ? { ...now, run: isQueued ? { start, stage: 'handoff' } : null }
        : now,
    );
    return queued;
  };

  return {
    reason,
    locked,
    phase: aiLockPhase(reason, file.processingState),
    showStopHint: aiLockShowsStopHint(reason),
    runUnderLock,
  };
}

/** The same state when nothing has changed. */
function observe(state: LockState, path: string, inWork: boolean, inTasks: boolean): LockState {
  if (state.path !== path) return { path, run: null, wasActive: inWork, settling: null };
  let { run } = state;
  if (run && run.stage !== 'seen' && inTasks) run = { ...run, stage: 'seen' };
  else if (run?.stage === 'seen' && !inTasks) run = null;
  const isActive = inWork || run?.stage === 'seen';
  if (run === state.run && isActive === state.wasActive) return state;
  return {
    path,
    run,
    wasActive: isActive,
    settling: state.wasActive && !isActive ? Symbol() : state.settling,
  };
}

function reasonOf({ run, settling }: LockState, inWork: boolean): AiLockReason | null {
  if (run) return run.stage === 'pending' ? 'pending' : 'ownRun';
  if (inWork) return 'inFlight';
  return settling ? 'settling' : null;
}

function aiLockPhase(
  reason: AiLockReason | null,
  state: EnrichedFile['processingState'],
): AiLockPhase | null {
  if (!reason) return null;
  return state === 'processing' || reason === 'settling' ? 'writing' : 'waiting';
}

const aiLockShowsStopHint = (reason: AiLockReason | null) => reason === 'inFlight' || reason === 'ownRun';
