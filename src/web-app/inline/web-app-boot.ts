import { createBootCopy } from "../../mobile-opening/boot/boot-copy.ts";
import { bootCopyTable } from "../../mobile-opening/boot/boot-copy-table.ts";
import { startWebAppBoot } from "../web-app-boot.ts";

startWebAppBoot(window, createBootCopy(window, document, bootCopyTable));
