/** Address of a script → its arrival. */
const arrivals = new Map<string, Promise<void>>();

/**
 * The build puts this before each `import()`. Chrome before 156 and Firefox never ask again for a module that
 * they once failed to get, so the files that an import newly brings along are fetched before, once. WebKit does
 * ask again, and keeps nothing in private windows: there all would come twice.
 */
async function fetchedImport<Module>(
  load: () => Promise<Module>,
  files: readonly string[],
  base: string,
): Promise<Module> {
  if (!/^Apple/.test(navigator.vendor)) {
    const missing = files.filter((file) => !isNamedByPage(file));
    await Promise.all(missing.map((file) => arrival(new URL(file, base).href)));
  }
  return load();
}

/** Then it has been asked for as a module already. */
const isNamedByPage = (file: string) =>
  document.querySelector(`link[href$="${file.replace("./", "/")}"]`) !== null;

function arrival(url: string): Promise<void> {
  if (!arrivals.has(url)) arrivals.set(url, fetchScript(url));
  return arrivals.get(url)!;
}

async function fetchScript(url: string): Promise<void> {
  try {
    const answer = await fetch(url);
    await answer.blob();
    if (!answer.ok) throw new Error(`${url}: ${answer.status}`);
  } catch (error) {
    arrivals.delete(url);
    throw error;
  }
}

export { fetchedImport as __vitePreload };
