/** Whether a test neither throws nor answers false. */
export function passes(test: () => unknown): boolean {
  try {
    return test() !== false;
  } catch {
    return false;
  }
}
