import { useSyncExternalStore } from 'react';

/** State that several regions share. Each reads only the fields that it shows, and renders only for them. */
export interface Store<State extends object> {
  get(): State;
  /** Tells the listeners only when a field really changes. */
  set(patch: Partial<State>): void;
  subscribe(listener: () => void): () => void;
}

export function createStore<State extends object>(initial: State): Store<State> {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    set(patch) {
      const names = Object.keys(patch) as (keyof State)[];
      if (names.every((name) => Object.is(state[name], patch[name]))) return;
      state = { ...state, ...patch };
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

export function useField<State extends object, Name extends keyof State>(
  store: Store<State>,
  name: Name,
): State[Name] {
  return useSyncExternalStore(store.subscribe, () => store.get()[name]);
}
