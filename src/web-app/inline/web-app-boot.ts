import bootCopyTable from "virtual:boot-copy";
import { createBootCopy } from "../../mobile-opening/boot/boot-copy.ts";
import { startWebAppBoot } from "../web-app-boot.ts";

startWebAppBoot(window, createBootCopy(window, document, bootCopyTable));
