import { type LegalDocument, legalSections } from "../legal-document.ts";
import { legalSettings } from "../legal-settings.ts";

const { chineseProduct, cnContact, cnOperator } = legalSettings;
const id = "legal.cn.terms";

export const cnTerms: LegalDocument = {
  id,
  locale: "zh-CN",
  title: "用户服务协议",
  updated: "示例文本，未经法律审核 · 2026年12月26日",
  sections: legalSections(id, [
    [
      "s01",
      "1. 适用范围与服务内容",
      `本协议由你与${cnOperator}订立，适用于${chineseProduct}提供的空间浏览、创作与分享服务。`,
    ],
    ["s02", "2. 账号与安全", "请妥善保管账号，不得转让或出借；发现异常使用时请及时联系我们。"],
    [
      "s03",
      "3. 用户内容与社区规则",
      "你对发布的内容负责，不得发布违法、侵权或骚扰他人的内容。",
      "导出的生成类照片、海报和视频带有可见标识和元数据标识，普通导出不提供去除方式；短于2秒的录屏不作为合规视频提供导出。",
    ],
    ["s04", "4. 隐私与个人信息", "我们依照隐私政策处理你的个人信息。"],
    [
      "s05",
      "5. 知识产权",
      "你保留作品的权利，并许可我们为提供服务而存储和展示。软件与官方素材的权利归我们或许可方所有。",
    ],
    [
      "s06",
      "6. 服务变更、终止与责任",
      "我们可能调整或停止部分服务，并会提前告知；对严重违反本协议的账号可暂停或终止服务。双方依法承担各自的责任。",
    ],
    [
      "s07",
      "7. 协议更新与争议解决",
      "协议更新会在应用内告知。本协议适用中华人民共和国法律；争议协商不成的，可向有管辖权的法院起诉。",
    ],
    ["s08", "联系我们", `客服与投诉请发送至 ${cnContact}。`],
  ]),
};
