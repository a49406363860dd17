import { type Mock, vi } from "vitest";
import { collaborators } from "./collaborators.ts";
import markup from "./home.html?raw";
import type { Home } from "./home.ts";
import type { HomeOperations, PieceName } from "./operations.ts";
import { findPageElements } from "./page-elements.ts";
import { idlePeers } from "./peers.ts";
import { initialHomeState } from "./state.ts";

type Mocked<T> = { [K in keyof T]: T[K] & Mock };

/**
 * A home with the page's real elements and only the given pieces. Every other operation is a mock,
 * which answers with nothing until a test says otherwise.
 */
export function createTestHome(...pieces: ((home: Home<PieceName>) => Partial<HomeOperations>)[]) {
  document.body.innerHTML = markup;
  const ops = new Proxy({} as Record<string, unknown>, {
    get(own, name: string) {
      own[name] ??= vi.fn();
      return own[name];
    },
  }) as unknown as HomeOperations;
  const home: Home<PieceName> = {
    elements: findPageElements(),
    state: initialHomeState(),
    stage: { renderer: undefined, scene: undefined, camera: undefined, loader: undefined },
    peers: idlePeers(),
    make: collaborators,
    ops,
  };
  for (const create of pieces) Object.assign(ops, create(home));
  return { home, ops: ops as Mocked<HomeOperations> };
}
