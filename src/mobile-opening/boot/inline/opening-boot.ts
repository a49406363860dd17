import bootCopyTable from "virtual:boot-copy";
import { createBootCopy } from "../boot-copy.ts";
import { startOpeningBoot } from "../opening-boot.ts";

const copy = createBootCopy(window, document, bootCopyTable);
window.__TOLVANE_BOOT_COPY__ = copy;
startOpeningBoot(window, copy);
