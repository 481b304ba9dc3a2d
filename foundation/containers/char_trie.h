// Stores values under text patterns and finds the one for a key. '?' stands for one character, '*' for one or
// more; an exact character wins over '?', and '?' over '*'. A lookup never goes back to try another branch.
#pragma once

#include <algorithm>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Load with add(), then compress() once; after that lookups may run on any number of threads.
template <class T>
class CGCharTrie {
public:
    struct TNode {
        T Value{0};            // of the pattern that ends here
        bool is_word = false;  // a pattern ends here
        bool is_star = false;  // also swallows every character that no child takes
        std::string Key;       // literal remainder of that pattern
        std::vector<std::pair<char, std::unique_ptr<TNode>>> children;  // few, so searched in order

        TNode* child(char c) const {
            auto found =
                std::find_if(children.begin(), children.end(), [c](auto& entry) { return entry.first == c; });
            return found == children.end() ? nullptr : found->second.get();
        }
        TNode* make_child(char c) { return children.emplace_back(c, std::make_unique<TNode>()).second.get(); }
        TNode* hold(const T& value, std::string_view remainder = {}) {
            is_word = true;
            Value = value;
            Key = remainder;
            return this;
        }
    };

    // The node that holds the value; nothing for an empty or known pattern, or once compressed.
    const TNode* add(const char* pattern, const T& value) {
        if (!pattern || !*pattern || compressed_) return nullptr;
        std::string_view rest = pattern;
        TNode* node = &root_;
        for (; !rest.empty(); rest.remove_prefix(1)) {
            if (node->is_word && !node->Key.empty()) {
                if (rest == node->Key) return nullptr;
                node->make_child(node->Key[0])->hold(node->Value, std::string_view(node->Key).substr(1));
                node->is_word = false;
                node->Key.clear();
            }
            const char c = rest[0];
            if (TNode* next = node->child(c)) {
                node = next;
                continue;
            }
            // A new pattern with both wildcards is kept as it stands: what follows its first new character is
            // literal.
            const bool both = rest.find('*') != rest.npos && rest.find('?') != rest.npos;
            node = node->make_child(c);
            if (both) return node->hold(value, rest.substr(1));
            node->is_star = c == '*';
        }
        return node->is_word ? nullptr : node->hold(value);
    }

    const TNode* find(const char* key) const { return key ? find(std::string_view(key)) : nullptr; }
    const TNode* find(std::string_view key) const {
        const TNode* node = &root_;
        for (; !key.empty(); key.remove_prefix(1)) {
            const TNode* next = node->child(key[0]);
            if (!next) next = node->child('?');
            if (!next) next = node->is_star ? node : node->child('*');
            if (!next) break;
            node = next;
        }
        return node->is_word && key == node->Key ? node : nullptr;
    }

    int compress() {
        compressed_ = true;
        return 0;
    }
    void clear() { root_.children.clear(); }

private:
    TNode root_;
    bool compressed_ = false;
};
